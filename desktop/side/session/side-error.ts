/** Its message is for the agent, word for word. */
export class SideError extends Error {
  /** The person uses the tab right now. */
  readonly personActive: boolean;

  constructor(message: string, { personActive = false }: { personActive?: boolean } = {}) {
    super(message);
    this.name = 'SideError';
    this.personActive = personActive;
  }
}
