const maxTurns = 500;

type Answer = 'once' | 'decline';

/** What the person's answers settle for the rest of a turn, by series. A turn does not outlive the app. */
export class TurnAnswers {
  readonly #turns = new Map<string, Map<string, Answer>>();

  note(runId: string, series: readonly string[], answer: Answer): void {
    if (series.length === 0) return;
    const answers = this.#turns.get(runId) ?? new Map<string, Answer>();
    for (const key of series) answers.set(key, answer);
    this.#turns.delete(runId);
    this.#turns.set(runId, answers);
    const [oldest] = this.#turns.keys();
    if (this.#turns.size > maxTurns && oldest) this.#turns.delete(oldest);
  }

  /** What the person said yes to. */
  allowed(runId: string): string[] {
    return [...(this.#turns.get(runId) ?? [])].flatMap(([key, answer]) => (answer === 'once' ? key : []));
  }

  of(runId: string, series: string | undefined): Answer | undefined {
    return series === undefined ? undefined : this.#turns.get(runId)?.get(series);
  }
}
