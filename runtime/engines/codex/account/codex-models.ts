import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asObjects, asText } from '../../../../common/json.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { parseEffort } from '../../../../common/models/effort-levels.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { ListedModel } from '../../contract/engine.ts';
import { nearestEffort } from '../../shared/nearest-effort.ts';
import type { CodexRpc } from '../app-server/codex-connection.ts';

const maxModels = 200;
const maxPages = 20;
const maxNameChars = 200;

/** The models that Codex has listed, and what a turn needs to know of them. */
export class CodexModels {
  readonly #effortWords = new Map<string, string[]>();
  readonly #hearing = new Set<string>();

  async list(rpc: CodexRpc): Promise<ListedModel[]> {
    const models: ListedModel[] = [];
    let cursor: string | null = null;
    for (let page = 0; page < maxPages && models.length < maxModels; page++) {
      const answer = asObject(await rpc.request('model/list', { limit: 100, includeHidden: false, cursor }));
      models.push(...asObjects(answer.data).flatMap((entry) => this.#read(entry) ?? []));
      cursor = asText(answer.nextCursor);
      if (!cursor) break;
    }
    return models.filter(({ hidden }) => !hidden);
  }

  /** Codex's own word for the nearest effort that the model has. */
  effortFor(model: string, asked: Effort): string | undefined {
    const words = this.#effortWords.get(model) ?? [];
    if (words.length === 0) return asked === 'max' ? 'xhigh' : asked;
    const level = nearestEffort(asked, levelsOf(words));
    return words.find((word) => word === level) ?? words.find((word) => level && parseEffort(word) === level);
  }

  hears(model: string): boolean {
    return this.#hearing.has(model);
  }

  #read(entry: JsonObject): ListedModel | undefined {
    const model = asText(entry.model);
    if (!model || model.length > maxNameChars) return undefined;
    const words = asObjects(entry.supportedReasoningEfforts).map(({ reasoningEffort }) => asText(reasoningEffort));
    const takes = Array.isArray(entry.inputModalities) ? entry.inputModalities : undefined;
    this.#effortWords.set(model, words);
    if (takes) this.#hearing[takes.includes('audio') ? 'add' : 'delete'](model);
    return dropUndefined({
      model,
      name: firstChars(asText(entry.displayName) || model, maxNameChars),
      efforts: levelsOf(words),
      defaultEffort: parseEffort(entry.defaultReasoningEffort),
      vision: takes?.includes('image') ?? true,
      audioIn: takes?.includes('audio'),
      hidden: entry.hidden === true,
    });
  }
}

function levelsOf(words: string[]): Effort[] {
  return [...new Set(words.flatMap((word) => parseEffort(word) ?? []))];
}
