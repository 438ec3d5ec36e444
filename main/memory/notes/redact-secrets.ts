const SECRETS = [
  /\bBearer\s+[\w.~+/-]+=*/g,
  /(?<![A-Za-z0-9])sk-[\w-]{20,}/g, // keys of OpenAI and of services that follow its form
  /(?:ghp|github_pat)_\w{20,}/g, // GitHub
  /AKIA[A-Z0-9]{16}/g, // AWS
  /(?<![\w-])[\w-]{16,}\.[\w-]{16,}\.[\w-]{16,}/g, // JSON web tokens
  /\b[A-Za-z0-9]{40,}\b/g,
]

/** For texts that leave this computer or reach the log. */
export function redactMemorySecrets(text: string): string {
  return SECRETS.reduce((masked, secret) => masked.replace(secret, '<redacted>'), text)
}
