import { Button, ChoiceField, Field, SecretField } from '../../kit/index.ts'
import { type AddApiStore, isKeyUnknown } from './add-api.ts'
import { detectFromKey } from './detect-from-key.ts'
import { PROVIDER_OPTIONS } from './provider-options.ts'

export function ConnectFields({ useAddApi }: { useAddApi: AddApiStore }) {
  const { apiKey, name, baseUrl, providerType, isAdvanced, edit } = useAddApi()
  const detected = detectFromKey(apiKey)
  const isUnknown = isKeyUnknown({ apiKey, isAdvanced })
  const option = PROVIDER_OPTIONS.find(({ value }) => value === providerType) ?? PROVIDER_OPTIONS[0]!
  return (
    <>
      {(isAdvanced || isUnknown) && <NameField label="Name" name={name} onChange={(typed) => edit({ name: typed })} />}
      <SecretField
        label="API key"
        autoFocus
        placeholder="sk-… / sk-ant-… / AIza…"
        value={apiKey}
        onChange={(event) => edit({ apiKey: event.target.value })}
        hint={
          isUnknown
            ? "Couldn't detect provider from this key — open Advanced to set it manually."
            : !isAdvanced && detected && `Detected: ${detected.brand}`
        }
      />
      <div>
        <Button kind="text" aria-expanded={isAdvanced} onClick={() => edit({ isAdvanced: !isAdvanced })}>
          {isAdvanced ? 'Hide advanced' : 'Advanced (custom endpoint)'}
        </Button>
      </div>
      {isAdvanced && (
        <div className="add-api-advanced">
          <ChoiceField
            label="Provider type"
            choices={PROVIDER_OPTIONS}
            value={providerType}
            onChange={(chosen) => edit({ providerType: chosen })}
            hint={option.hint}
          />
          <Field
            label="Base URL"
            placeholder={option.placeholder}
            value={baseUrl}
            onChange={(event) => edit({ baseUrl: event.target.value })}
            spellCheck={false}
            autoCapitalize="off"
            autoCorrect="off"
          />
        </div>
      )}
    </>
  )
}

type NameFieldProps = { label: string; name: string; onChange: (name: string) => void }

/** Under which the models stand together in the model picker. */
export function NameField({ label, name, onChange }: NameFieldProps) {
  return (
    <Field
      label={label}
      placeholder="e.g. Fireworks"
      value={name}
      onChange={(event) => onChange(event.target.value)}
      spellCheck={false}
    />
  )
}
