/*
 * Offers a restart while the update store holds a version. Later dismisses the offer, and Restart
 * now calls install. While installing is set, Later is disabled and the other button reads
 * 'Restarting…'.
 */
import { Button, Toast, Toasts } from '../../kit/index.ts'
import { useUpdateOffer } from '../../stores.ts'

export function UpdateToast() {
  const { version, installing, install, dismiss } = useUpdateOffer()
  const actions = (
    <>
      <Button disabled={installing} onClick={dismiss}>
        Later
      </Button>
      <Button kind="primary" busy={installing && 'Restarting…'} onClick={install}>
        Restart now
      </Button>
    </>
  )
  return (
    <Toasts at="bottom-right">
      {version !== null && (
        <Toast key="update" label="Tarvio update ready" title="Update ready" actions={actions}>
          Tarvio {version} is ready to install. Restart to switch to the new version.
        </Toast>
      )}
    </Toasts>
  )
}
