import type { ConnectionEntry } from '../../../../common/models/connection-entry.ts';
import { type ModelUse, modelUses } from '../../../../common/models/model-uses.ts';
import { routingOf } from '../../../../common/models/routing-choice.ts';
import type { Settings } from '../../../../common/settings/settings.ts';
import type { OfferedModel } from './listing.ts';

type NamedModels = Map<string, { name?: string; uses: ModelUse[] }>;

const isGeneral = (use: ModelUse) => use === 'work' || use === 'decision';

/** A connection's listing with the models that the settings name for it, whether its server lists them or not. */
export function withNamedModels(
  listing: readonly OfferedModel[],
  connection: { id: string; provider: string },
  entry: ConnectionEntry,
  routing: Settings['routing'],
): OfferedModel[] {
  const named = namedModels(connection.id, entry, routing);
  if (connection.provider === 'decision-api') {
    return [...named].map(([model, { name = model }]) => ({ model, name, efforts: [], uses: ['decision'] }));
  }
  const listed = listing.map((offered) => {
    const { name = offered.name, uses = [] } = named.get(offered.model) ?? {};
    named.delete(offered.model);
    return { ...offered, name, uses: uses.filter((use) => !isGeneral(use)) };
  });
  const added = [...named].map(([model, { name = model, uses }]) => ({
    model,
    name,
    efforts: [],
    uses: modelUses.filter((use) => uses.includes(use) || (isGeneral(use) && uses.some(isGeneral))),
  }));
  return [...listed, ...added];
}

function namedModels(
  connectionId: string,
  { models = [] }: ConnectionEntry,
  routing: Settings['routing'],
): NamedModels {
  const named: NamedModels = new Map();
  const add = (id: string, uses: ModelUse[] = [], name?: string) => {
    const known = named.get(id);
    named.set(id, { name: name || known?.name, uses: [...new Set([...(known?.uses ?? []), ...uses])] });
  };
  for (const model of models) {
    if (typeof model === 'string') add(model);
    else add(model.id, model.uses, typeof model.name === 'string' ? model.name : undefined);
  }
  for (const use of modelUses) {
    const choice = routingOf(routing, use);
    const model = choice.slice(connectionId.length + 1);
    if (model && choice.startsWith(`${connectionId}:`)) add(model, [use]);
  }
  return named;
}
