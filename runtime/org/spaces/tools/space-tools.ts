import { is } from '../../../../common/fields/is.ts';
import { spaceKinds } from '../../../../common/records/space.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { agentsFor, readerOfTurn, spacesFor } from '../../../visibility/company-lists.ts';
import { requireActiveSpace } from './active-space.ts';

export const listSpacesTool = defineTool({
  name: 'spaces.list',
  description: "Lists the spaces – the separate areas of the person's work and life – with their agents.",
  fields: {},
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe: () => reversibleEffect('List spaces'),
  run(_, { services, agent, runId }) {
    const reader = readerOfTurn(services, runId);
    const team = agentsFor(services, reader);
    const own = services.agents.get(agent.id)?.spaceId;
    return spacesFor(services, reader).map(({ id, name, kind }) => ({
      id,
      name,
      kind,
      agents: team.filter(({ spaceId }) => spaceId === id).length,
      ...(id === own && { yours: true }),
    }));
  },
});

export const saveSpaceTool = defineTool({
  name: 'spaces.save',
  description: 'Creates a space or renames an active one. Hiring from a template creates its space by itself.',
  fields: {
    id: is.text().maybe().about('A space to rename.'),
    name: filledText(80),
    kind: is.oneOf(spaceKinds).maybe().about('For a new one.'),
  },
  category: 'agents',
  does: 'changes',
  shows: 'theirs',
  needs: { gate: 'team', byOt: ['spaces.save'] },
  refusedNow({ services }, { id, kind }) {
    const stored = id ? requireActiveSpace(services, id) : undefined;
    const isOther = stored && kind && kind !== stored.kind;
    return isOther ? 'A space keeps its kind. Create a new space for another kind.' : undefined;
  },
  describe: ({ id, name, kind = 'custom' }, { services }) =>
    id
      ? reversibleEffect(`Rename space "${services.agents.spaces.get(id)?.name ?? id}" to "${name}"`, id)
      : reversibleEffect(`Create ${kind} space "${name}"`),
  run({ id, name, kind }, { services }) {
    const stored = id ? requireActiveSpace(services, id) : undefined;
    const space = services.agents.spaces.save({ id: stored?.id, name, kind });
    return { ok: true, spaceId: space.id, name: space.name, kind: space.kind };
  },
});
