import type { Series } from './request-place.ts';

const maxTurns = 500;

type Answer = 'once' | 'decline';

/** What the person's answers settle for the rest of a turn, by series. A turn does not outlive the app. */
export class SettledForTurn {
  readonly #turns = new Map<string, Map<string, Answer>>();
  /** Questions that wait, with the series of all that they ask for. */
  readonly #open = new Map<string, { runId: string; series: readonly Series[] }>();

  note(runId: string, series: readonly string[], answer: Answer): void {
    if (series.length === 0) return;
    const answers = this.#turns.get(runId) ?? new Map<string, Answer>();
    for (const key of series) answers.set(key, answer);
    this.#turns.delete(runId);
    this.#turns.set(runId, answers);
    const [oldest] = this.#turns.keys();
    if (this.#turns.size > maxTurns && oldest) this.#turns.delete(oldest);
  }

  /** Until the returned function is called, steps of the turn that the question covers too wait on it. */
  ask(request: string, runId: string, series: readonly Series[]): () => void {
    this.#open.set(request, { runId, series });
    return () => void this.#open.delete(request);
  }

  /** The open question whose answer will settle all of these. */
  questionFor(runId: string, series: readonly Series[]): string | undefined {
    const covers = (keys: readonly string[]) =>
      series.every(({ settledBy }) => settledBy.some((key) => keys.includes(key)));
    const isFor = ({ runId: other, series: asked }: { runId: string; series: readonly Series[] }) =>
      runId !== '' && other === runId && covers(asked.flatMap(({ settles }) => settles));
    return [...this.#open].find(([, question]) => isFor(question))?.[0];
  }

  /** Open questions that the answers of their turn have settled by now. */
  settled(runId: string): string[] {
    const isAllowed = ({ settledBy }: Series) => settledBy.some((key) => this.of(runId, key) === 'once');
    return [...this.#open].flatMap(([id, one]) => (one.runId === runId && one.series.every(isAllowed) ? id : []));
  }

  /** What the person said yes to. */
  allowed(runId: string): string[] {
    return [...(this.#turns.get(runId) ?? [])].flatMap(([key, answer]) => (answer === 'once' ? key : []));
  }

  of(runId: string, series: string | undefined): Answer | undefined {
    return series === undefined ? undefined : this.#turns.get(runId)?.get(series);
  }
}
