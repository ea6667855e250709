type Reasons = Pick<SideError, 'personActive' | 'mayHaveRun' | 'unjudged'>;

/** Its message is for the agent, word for word. */
export class SideError extends Error {
  /** The person uses the tab right now. */
  readonly personActive: boolean;
  /** What failed may have had its effect all the same. */
  readonly mayHaveRun: boolean;
  /** Nothing was done: another page has come since the step was judged. */
  readonly unjudged: boolean;

  constructor(message: string, { personActive = false, mayHaveRun = false, unjudged = false }: Partial<Reasons> = {}) {
    super(message);
    this.name = 'SideError';
    this.personActive = personActive;
    this.mayHaveRun = mayHaveRun;
    this.unjudged = unjudged;
  }
}
