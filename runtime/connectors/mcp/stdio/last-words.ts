import { lastChars } from '../../../../common/text/cut-text.ts';
import { appText } from '../mcp-response.ts';

const keptChars = 2048;
const maxLineChars = 160;
const leastSecretChars = 6;
const hidden = '[hidden]';
const telling = /error|cannot|can't|not found|denied|failed|missing|invalid|unauthori[sz]ed|refused|forbidden/i;
const value = `(?:"[^"]*"|'[^']*'|[^\\s"',;]+)`;
const afterScheme = new RegExp(`\\b(bearer|basic|token)(\\s+)${value}`, 'gi');
// Tried once for each word: begun anew at every letter of a long one, it would hold the runtime up.
const afterName = new RegExp(
  `(?<![\\w-])([\\w-]*(?:token|api[ _-]?key|secret|password|passwd|pwd|authorization|auth|credential)[\\w-]*["']?\\s*[:=]\\s*)${value}`,
  'gi',
);
const keyLike = /[\w-]{20,}={0,2}/g;

/** The end of what a program wrote on its standard error, which tells why it stopped. */
export class LastWords {
  readonly #secrets: string[];
  #text = '';
  #cut = false;

  /** `values`: those of the app's own variables. Any of them may be a secret. */
  constructor(values: readonly string[]) {
    const lines = values.flatMap((text) => text.split(/\s*[\r\n]\s*/));
    // The longest first, so that no part of one stays when another is its beginning.
    this.#secrets = lines.filter((line) => line.length >= leastSecretChars).sort((a, b) => b.length - a.length);
  }

  add(text: string): void {
    const whole = this.#text + text;
    this.#cut ||= whole.length > keptChars;
    this.#text = lastChars(whole, keptChars);
  }

  /** The most telling line, without secrets. */
  line(): string | undefined {
    const lines = this.#text.split(/\r\n|\n|\r/).slice(this.#cut ? 1 : 0);
    const written = lines.map((line) => line.trim()).filter(Boolean);
    const line = written.find((text) => telling.test(text)) ?? written[0];
    return line && (appText(this.#clean(line), maxLineChars) || undefined);
  }

  #clean(line: string): string {
    let text = line.replace(/[\u0000-\u001f\u007f]/g, ' ');
    for (const secret of this.#secrets) text = text.replaceAll(secret, hidden);
    return text
      .replace(afterScheme, `$1$2${hidden}`)
      .replace(afterName, `$1${hidden}`)
      .replace(keyLike, (run) => (/\d/.test(run) && /[a-z]/i.test(run) ? hidden : run))
      .replace(/\s+/g, ' ')
      .trim();
  }
}
