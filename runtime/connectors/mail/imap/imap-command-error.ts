import type { UntaggedResponse } from './classify-response.ts';

interface Refusal {
  status: string;
  code?: string;
  text: string;
}

/** The server answered a command with NO or BAD. The connection stays usable. */
export class ImapCommandError extends Error {
  override readonly name = 'ImapCommandError';
  /** The server's own words, if it had any. */
  readonly said: string;
  readonly status: string;
  readonly code?: string;
  /** What the server wants the person to see. */
  readonly alert?: string;

  /** A server may repeat the command that it refuses; words that hold one of the `secrets` are dropped. */
  constructor({ status, code, text }: Refusal, untagged: readonly UntaggedResponse[] = [], secrets: string[] = []) {
    const told = (words: string | undefined) =>
      words !== undefined && secrets.some((secret) => words.toLowerCase().includes(secret.toLowerCase())) ? '' : words;
    const said = cleaned(told(text), 160);
    super(said || `The mail server answered ${status}.`);
    this.said = said;
    this.status = status;
    this.code = told(code) || undefined;
    const alert = untagged.find((response) => /^ALERT\b/i.test(response.code ?? ''));
    if (alert) this.alert = cleaned(told(alert.text), 80) || 'alert';
  }

  hasCode(...words: string[]): boolean {
    return words.some((word) => this.code?.toUpperCase().startsWith(word));
  }
}

function cleaned(text = '', max: number): string {
  return text.replace(/[\u0000-\u001f]/g, ' ').slice(0, max);
}
