/** Narrower than the patterns of redaction: a match here refuses a whole text. */
const secretKinds: [kind: string, pattern: RegExp][] = [
  ['an Anthropic or OpenAI key', /\bsk-[\w-]{20}/],
  ['a GitHub token', /gh[pousr]_[A-Za-z0-9]{30}|github_pat_\w{30}/],
  ['an AWS access key', /AKIA[A-Z0-9]{16}/],
  ['a Slack token', /xox[abposr]-[A-Za-z0-9-]{10}/],
  ['a private key', /-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?-----/],
  ['a Google API key', /AIza[\w-]{35}/],
  ['a Stripe live key', /\b[sr]k_live_[A-Za-z0-9]{16}/],
  ['a Google OAuth token', /\bya29\.[\w-]{20}/],
  // Only a run's first start is tried, or a long run of starts would take seconds.
  ['a JSON web token', /\beyJ(?<!\beyJ[\w-]*?eyJ)[\w-]{10,}\.eyJ[\w-]{10,}\.[\w-]{10}/],
];

export function secretKind(text: string): string | undefined {
  return secretKinds.find(([, pattern]) => pattern.test(text))?.[0];
}

export function refuseSecretSkill(text: string): void {
  if (secretKind(text))
    throw new Error('The library check found a possible secret in the skill. Nothing was installed.');
}
