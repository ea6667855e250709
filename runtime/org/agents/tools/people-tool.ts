import { dropUndefined } from '../../../../common/columns.ts';
import { humanId, ownerEntryId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { NothingElse } from '../../../../common/nothing-else.ts';
import type { Person } from '../../../../common/records/person.ts';
import { displayNameOf } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { shownPart, skipField } from '../../../tools/list-part.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { jsonResult, withLine } from '../../../tools/tool-result.ts';
import { peopleFor, readerOfTurn } from '../../../visibility/company-lists.ts';
import type { Reader } from '../../../visibility/readers.ts';
import { type CalendarPlace, placeOfCalendar } from '../../people/place-of-calendar.ts';

const maxListed = 200;

export const listPeopleTool = defineTool({
  name: 'people.list',
  description:
    'Lists the people of the organisation: the CEOs I work for (role ceo) and colleagues. Each with id, name, title, manager, PC, online and whether I reach their calendar.',
  fields: skipField,
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe: () => reversibleEffect('List the people of the organisation'),
  run(args, context) {
    const { services, runId } = context;
    const reader = readerOfTurn(services, runId);
    const present = peopleFor(services, reader).filter(({ status }) => status !== 'revoked');
    const { items, rest } = shownPart({ tool: 'people.list', args }, present.slice(args.skip), maxListed);
    const listed: JsonObject[] = items.map((person) => listedPerson(context, reader, person));
    const owner = reader.isOwner && !rest && placeOfCalendar(services, ownerEntryId);
    if (owner && owner.where === 'linked' && !present.some(({ id }) => id === ownerEntryId)) {
      listed.push({ id: ownerEntryId, name: 'The owner of the company this PC works in', ...reachedOn(owner) });
    }
    if (listed.length > 0 || !reader.isOwner) return withLine(jsonResult(listed), rest);
    return 'Only the person I work for ("human") – no colleagues in the organisation yet. Their calendar is here.';
  },
});

/** What `people.list` tells no agent. */
type Times = 'roleSince' | 'createdAt' | 'updatedAt' | 'joinedAt' | 'revokedAt';
type Untold = Times | 'avatar' | 'owner' | 'fromEmployer' | 'scopes' | 'asMember' | 'devices';

function listedPerson(context: ToolContext, reader: Reader, person: Omit<Person, Untold>): JsonObject {
  const { id, name, role, title, managerId, status, ...rest } = person;
  rest satisfies NothingElse;
  const manager = managerId && context.services.agents.get(managerId);
  const isManagerShown = managerId && (!manager || reader.seesAgent(manager));
  return dropUndefined({
    id,
    name: id === humanId ? displayNameOf(context, id) : name,
    role: role === 'ceo' ? role : undefined,
    title: title || undefined,
    manager: isManagerShown ? `${displayNameOf(context, managerId)} (${managerId})` : undefined,
    joined: status === 'invited' ? false : undefined,
    ...(reader.isOwner && {
      ...(id === humanId && { pc: 'this PC' }),
      ...reachedOn(placeOfCalendar(context.services, id)),
    }),
  });
}

function reachedOn(place: CalendarPlace) {
  if (place.where !== 'linked') return place.where === 'here' ? { calendar: 'here' } : {};
  const { pc: name, online } = place;
  return { pc: { name, online }, calendar: online ? 'on their PC' : 'on their PC (offline now)' };
}
