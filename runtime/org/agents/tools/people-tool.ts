import { humanId, ownerEntryId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { Person } from '../../../../common/records/person.ts';
import { type PersonFieldWith, personFields, personTexts } from '../../../../common/records/person-columns.ts';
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
const fields = (Object.keys(personFields) as (keyof Person)[]).filter((field) => personFields[field].agents !== 'none');
const texts = personTexts.flatMap(({ name }) => (fields.includes(name) ? name : []));

export const listPeopleTool = defineTool({
  name: 'people.list',
  description: `Lists the people of the organisation: the CEOs I work for (role ceo) and colleagues. Each with id, name, ${texts.join(', ')}, manager, PC, online and whether I reach their calendar.`,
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

type Fact = (person: Person, context: ToolContext, reader: Reader) => JsonObject;

/** How agents read what they aren't told as it is kept. Which fields they are told of stands in `personFields`. */
const forms: Record<PersonFieldWith<{ agents: 'form' }>, Fact> & { [Field in keyof Person]?: Fact } = {
  name: ({ id, name }, context) => ({ name: id === humanId ? displayNameOf(context, id) : name }),
  role: ({ role }) => (role === 'ceo' ? { role } : {}),
  managerId({ managerId }, context, reader) {
    const manager = managerId && context.services.agents.get(managerId);
    const isShown = managerId && (!manager || reader.seesAgent(manager));
    return isShown ? { manager: `${displayNameOf(context, managerId)} (${managerId})` } : {};
  },
  status: ({ status }) => (status === 'invited' ? { joined: false } : {}),
};

function listedPerson(context: ToolContext, reader: Reader, person: Person): JsonObject {
  const told = fields.map(
    (field) => forms[field]?.(person, context, reader) ?? { [field]: person[field] || undefined },
  );
  const { id } = person;
  const place = reader.isOwner && {
    ...(id === context.services.pcs.person() && { pc: 'this PC' }),
    ...reachedOn(placeOfCalendar(context.services, id)),
  };
  return Object.assign({}, ...told, place);
}

function reachedOn(place: CalendarPlace) {
  if (place.where !== 'linked') return place.where === 'here' ? { calendar: 'here' } : {};
  const { pc: name, online } = place;
  return { pc: { name, online }, calendar: online ? 'on their PC' : 'on their PC (offline now)' };
}
