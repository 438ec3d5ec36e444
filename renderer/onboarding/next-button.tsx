import { Button, type ButtonProps, icons } from '../kit/index.ts'

/** Leads on to the next step of the wizard. */
export function NextButton({ children, ...rest }: ButtonProps) {
  return (
    <Button kind="onboarding" {...rest}>
      {children} <icons.onward size={16} weight="bold" />
    </Button>
  )
}
