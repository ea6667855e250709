import { dropUndefined } from '../../../../common/columns.ts';
import { is } from '../../../../common/fields/is.ts';
import { countOf, firstChars } from '../../../../common/text/cut-text.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { ownedSecretEntries } from '../export/owned-entries.ts';
import { secretFields } from './secret-fields.ts';
import { refusedUnknown, secretName } from './secret-names.ts';

/** So many are named in the question itself, and all of them below it. */
const maxNamed = 3;

export const deleteSecretsTool = defineTool({
  name: 'secrets.delete',
  description:
    'Deletes catalog entries by id, by route, or all of them, on linked PCs too. What Tamsel, a connected app, a mailbox or the web search works with goes only when named by id.',
  fields: {
    ids: secretFields.ids.about("A login or card id: all its fields; a field handle's id: that field."),
    route: secretFields.routeFilter,
    all: is.boolean.schema({ enum: [true] }).maybe(),
  },
  beside: {
    ids: { only: [], why: 'only those are deleted' },
    route: { only: [], why: 'only that group is deleted' },
  },
  category: 'delete',
  does: 'changes',
  shows: 'theirs',
  needs: { gate: 'accounts', byOt: ['secrets.delete', 'secrets.deleteGroup'] },
  refusedNow: (context, { ids = [], route, all }) =>
    ids.length > 0 || route?.trim() || all
      ? refusedUnknown(context, ids)
      : 'Name the entries: ids, a route, or all: true.',
  describe({ ids, route }) {
    const unnamed = route?.trim() ? `all secrets of route ${firstChars(route, 40)}` : 'every secret';
    const named = ids?.length && (ids.length > maxNamed ? countOf(ids.length, 'secret') : listText(ids));
    const summary = `Delete from Secrets: ${named || unnamed}`;
    return { summary, reversible: false, external: false };
  },
  run({ ids = [], route }, { services }) {
    const { secrets } = services;
    const groups = new Map(secrets.groups().map(({ id, label }) => [id, label]));
    const names = new Map([...secrets.list().map((secret) => [secret.id, secretName(secret)] as const), ...groups]);
    const wanted = [
      ...new Set(ids.length > 0 ? ids : ownedSecretEntries(services, 'delete', route).map(({ id }) => id)),
    ];
    const found = wanted.filter((id) => names.has(id));
    for (const id of found) {
      if (groups.has(id)) secrets.removeGroup(id);
      else secrets.remove(id);
    }
    return dropUndefined({
      ok: true,
      count: found.length,
      removed: found.map((id) => names.get(id)),
      notFound: found.length < wanted.length ? wanted.filter((id) => !names.has(id)) : undefined,
      note: found.length > 0 ? "The CEO's linked PCs remove them too (device sync)." : 'Nothing was removed.',
    });
  },
});
