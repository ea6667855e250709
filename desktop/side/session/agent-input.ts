/** A page may tell of something so long after it said that it has taken it. */
const lateMs = 800;
/** A page that hangs says nothing, and tells when it goes on. */
const hungMs = 60_000;

/**
 * What agents' keys and wheel turns look like to a page, which tells of them as it does of the person's. Their mouse
 * needs no such list: its events carry a mark.
 */
export class AgentInput {
  readonly #sent = new Map<string, { underway: number; until: number }>();

  /** `what`: "wheel", "char" or a key's name. Gives what to call with the page's answer, or without one. */
  begin(what: string): (answered: boolean) => void {
    const sent = this.#sent.get(what) ?? { underway: 0, until: 0 };
    this.#sent.set(what, sent);
    sent.underway++;
    return (answered) => {
      sent.underway--;
      sent.until = Math.max(sent.until, performance.now() + (answered ? lateMs : hungMs));
    };
  }

  has(what: string): boolean {
    const sent = this.#sent.get(what);
    return sent !== undefined && (sent.underway > 0 || performance.now() < sent.until);
  }
}
