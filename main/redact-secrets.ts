const MIN_KEY_LENGTH = 8

const SECRETS = [
  /-----BEGIN [A-Z ]*PRIVATE KEY-----.*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/gs,
  /\bBearer\s+[\w.~+/-]+=*/g,
  /(?<![A-Za-z0-9])sk-[\w-]{20,}/g, // keys of OpenAI and of services that follow its form
  /(?<![A-Za-z0-9])(?:AIza|GOCSPX-|ya29\.|1\/\/0)[\w-]{20,}/g, // Google
  /(?<![A-Za-z0-9])(?:xox[a-z]|xapp|tvly|glpat)-[\w-]{20,}/g, // Slack, Tavily, GitLab
  /(?<!\d)\d{6,12}:[\w-]{30,}/g, // Telegram bots
  /(?:gh[a-z]|github_pat)_\w{20,}/g, // GitHub
  /(?<![A-Za-z0-9])(?:[rs]k_(?:live_|test_)?|gsk_|hf_|npm_|ntn_|secret_|lin_api_|figd_)[A-Za-z0-9]{20,}/g, // ElevenLabs, Notion and others
  /AKIA[A-Z0-9]{16}/g, // AWS
  /(?<=:\/\/[^\s/:@]*:)[^\s/@]+(?=@)/g, // the password in an address
  /(?<=[?&][\w-]*(?:key|token|secret|password|signature|code)=)[^\s&#"'<>]+/gi,
  /(?<![\w-])[\w-]{16,}\.[\w-]{16,}\.[\w-]{16,}/g, // JSON web tokens
  /\b[A-Za-z0-9]{40,}\b/g,
]

/** For texts that leave this computer or reach the log. */
export function redactMemorySecrets(text: string): string {
  return SECRETS.reduce((masked, secret) => masked.replace(secret, '<redacted>'), text)
}

/** For the answers of services, some of which repeat the key that they refuse. Shorter ones only stand where none is needed. */
export function withoutKey(text: string, key: string): string {
  return key.length < MIN_KEY_LENGTH ? text : text.replaceAll(key, '<redacted>')
}
