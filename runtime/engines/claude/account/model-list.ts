import { dropUndefined } from '../../../../common/columns.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { modelFamily } from '../../../../common/models/model-family.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { anthropicThinking } from '../../api/anthropic/anthropic-models.ts';
import type { ListedModel } from '../../contract/engine.ts';
import { cliModelName } from '../command-line.ts';
import type { InitPayload, ModelEntry } from './init-payload.ts';

const millionMark = /\[1m\]/i;
const fullId = /claude-[a-z]+(?:-[a-z0-9]+)+/g;
const defaultEfforts: Effort[] = ['low', 'medium', 'high'];

/** For when Claude Code names none. */
const builtInModels = ['claude-opus-5-6', 'claude-sonnet-5-6', 'claude-haiku-5-5'];

/** `windows` are the context sizes that the account's turns have reported. */
export function claudeModelList(init: InitPayload | undefined, windows: ReadonlyMap<string, number>): ListedModel[] {
  const entries = (init?.models ?? []).toSorted(
    (a, b) => Number(a.value === 'default') - Number(b.value === 'default'),
  );
  const listed = new Map<string, ListedModel>();
  for (const entry of entries) {
    const id = fullModelId(entry);
    const model = id && listedModel(id, entry, windows);
    if (model && !listed.has(model.model)) listed.set(model.model, model);
  }
  return listed.size > 0 ? [...listed.values()] : builtInModels.map((id) => listedModel(id, { value: id }, windows));
}

function fullModelId({ value, resolved = '', name, description }: ModelEntry): string | undefined {
  const [alias = '', behind = ''] = [value, resolved].map((text) => text.replace(millionMark, '').trim());
  const stated = [alias, behind].find((text) => text.match(fullId)?.[0] === text);
  if (stated) return stated;
  const named = [...new Set(`${name} ${description}`.match(fullId))];
  if (alias === 'default') return named.length === 1 ? named[0] : undefined;
  return [...named, ...builtInModels].find((id) => id.startsWith(`claude-${alias}-`));
}

function listedModel(id: string, entry: ModelEntry, windows: ReadonlyMap<string, number>): ListedModel {
  const isMillion = millionMark.test(`${entry.value}${entry.resolved}`);
  const model = isMillion ? `${id}-1m` : id;
  const known = anthropicThinking(id);
  const efforts =
    entry.supportsEffort === false ? [] : (entry.efforts ?? (known.adaptive ? known.efforts : defaultEfforts));
  return dropUndefined({
    model,
    name: `${nameOf(id)}${isMillion ? ' (1M)' : ''}`,
    efforts,
    defaultEffort: efforts.find((effort) => effort === 'medium'),
    vision: true,
    contextTokens: windows.get(cliModelName(model)) ?? (isMillion ? 1_000_000 : 200_000),
  });
}

/** An entry's own name lacks the version: "Opus", or "Default (recommended)". */
function nameOf(id: string): string {
  const { family, version } = modelFamily(id);
  return [...family.split('-').map(capitalized), version.join('.')].join(' ').trim();
}
