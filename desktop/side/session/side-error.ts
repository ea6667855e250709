type Reasons = Pick<SideError, 'personActive' | 'mayHaveRun' | 'unjudged' | 'isOutdated'>;

/** Its message is for the agent, word for word. */
export class SideError extends Error {
  /** The person uses the tab right now. */
  readonly personActive: boolean;
  /** What failed may have had its effect all the same. */
  readonly mayHaveRun: boolean;
  /** Nothing was done: another page has come since the step was judged. */
  readonly unjudged: boolean;
  /** Nothing was done: the page shows another thing where the agent's was. */
  readonly isOutdated: boolean;

  constructor(
    message: string,
    { personActive = false, mayHaveRun = false, unjudged = false, isOutdated = false }: Partial<Reasons> = {},
  ) {
    super(message);
    this.name = 'SideError';
    this.personActive = personActive;
    this.mayHaveRun = mayHaveRun;
    this.unjudged = unjudged;
    this.isOutdated = isOutdated;
  }
}
