import { Button, EmptyState, icons, PageRoot, Surface } from '../kit/index.ts'
import { signOut } from '../sign-in/sign-out.ts'
import './app.css'

/** What the overlay window shows. */
export function App() {
  return (
    <PageRoot>
      <main className="overlay">
        <Surface look="card">
          <EmptyState
            icon={icons.agent}
            title="You are signed in"
            hint="The chat is not part of this version of Tarvio yet."
            action={<Button onClick={signOut}>Sign out</Button>}
          />
        </Surface>
      </main>
    </PageRoot>
  )
}
