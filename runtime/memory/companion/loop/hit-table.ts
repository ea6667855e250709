import type { TraceCall } from '../../../engines/contract/engine-request.ts';
import type { Services } from '../../../services.ts';
import type { FileHit } from '../../vectors/files/vector-index.ts';
import { shownText } from '../texts.ts';

interface LoopSearch {
  tool: string;
  query: string;
  in: string[];
}

/** Numbers the hits that a run has seen, so that the model can name those worth showing to the agent. */
export class HitTable {
  readonly #references = new Map<string, string>();
  readonly #hits = new Map<string, { search: LoopSearch; text: string }>();

  constructor(private readonly services: Services) {}

  /** Gives the hits' lines for the model. A hit that was found before keeps its reference and its search. */
  add(search: LoopSearch, hits: readonly FileHit[]): string[] {
    return hits.map(({ path, chunk, lines, snippet, score }) => {
      const text = `${path}${lines ? ` lines ${lines.join('-')}` : ''}: ${shownText(this.services, snippet, 400)}`;
      const reference = this.#references.get(`${chunk}:${path}`) ?? `h${this.#references.size + 1}`;
      this.#references.set(`${chunk}:${path}`, reference);
      if (!this.#hits.has(reference)) this.#hits.set(reference, { search, text });
      return `${reference} [${score.toFixed(2)}] ${text}`;
    });
  }

  /** One call for each search that found any of them. */
  calls(references: readonly string[]): TraceCall[] {
    const groups = new Map<LoopSearch, string[]>();
    for (const { search, text } of [...new Set(references)].flatMap((reference) => this.#hits.get(reference) ?? []))
      groups.set(search, [...(groups.get(search) ?? []), text]);
    return Array.from(groups, ([{ tool, query, in: places }, texts]) => ({
      tool,
      args: places.length > 0 ? { query, in: places } : { query },
      output: texts.join('\n'),
    }));
  }
}
