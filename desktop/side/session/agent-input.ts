/** A page's word for when it happened, and ours for when it was sent, differ by so much. */
const slackMs = 250;
/** A page that hangs takes it when it goes on. */
const hungMs = 60_000;
const mostKept = 20;

interface Sending {
  from: number;
  until: number;
}

/**
 * Agents' keys and wheel turns, which a page tells of as it does of the person's. When each was on its way says whose it
 * was: a page may tell late, even on purpose, but not of another time. Agents' mouse carries a mark instead.
 */
export class AgentInput {
  readonly #sent = new Map<string, Sending[]>();

  /** `what`: "wheel", "char" or a key's name. Gives what to call with the page's answer, or without one. */
  begin(what: string): (answered: boolean) => void {
    const from = performance.now();
    const sending = { from, until: Number.POSITIVE_INFINITY };
    const before = this.#sent.get(what)?.slice(1 - mostKept) ?? [];
    this.#sent.set(what, [...before, sending]);
    return (answered) => {
      sending.until = performance.now() + (answered ? 0 : hungMs);
    };
  }

  /** `ago`: how many milliseconds before now it happened. */
  has(what: string, ago = 0): boolean {
    const at = performance.now() - ago;
    const isThen = ({ from, until }: Sending) => from - slackMs <= at && at <= until + slackMs;
    return this.#sent.get(what)?.some(isThen) === true;
  }
}
