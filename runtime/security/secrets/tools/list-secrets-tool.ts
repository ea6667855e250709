import { dropUndefined } from '../../../../common/columns.ts';
import { throwBadRequest } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { textPortion } from '../../../../common/portion.ts';
import { type SecretInfo, type SecretKind, secretKinds } from '../../../../common/records/secret.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { siteMatchScore, webHost } from '../../../net/sites.ts';
import { readsForOthers } from '../../../org/agent-texts/secrets/asked-for.ts';
import { matchSecrets } from '../../../org/agent-texts/secrets/match-secrets.ts';
import type { SecretEntry } from '../../../org/agent-texts/secrets/secret-entries.ts';
import { secretHandleNote } from '../../../org/agent-texts/secrets/secret-lines.ts';
import type { Services } from '../../../services.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { secretsFolder } from '../secret-files.ts';
import { secretFields } from './secret-fields.ts';

const maxShownDescription = 600;
const maxShown = 20;

const note = (handles: string) =>
  `Values stay hidden. ${handles} Every secret works everywhere and at any length (any site, command or host, cards and CVCs included); savedFrom only says where an entry came from, and tags are notes. A login or card has one handle per field, and a 2FA field fills the current one-time code. What a command or request returns has the values it received masked, and values stay out of my notes, memory, rules, files and messages. Each route is a file "<route>.md" in the folder named here, where I edit a name, description or tags.`;

const othersNote = (handles: string) =>
  `This turn is for others than the owner, so I find only what I name by its site (host) or its whole name, and the owner is asked before it is used. ${handles}`;

export const listSecretsTool = defineTool({
  name: 'secrets.list',
  description: `Lists the secrets catalog with id, name, description, kind, route, handle and how often each was used – the ones in use first, at most 20. ${secretHandleNote()} I find a site's one-time code handle with host and kind totp. Logins and cards have a handle per field.`,
  fields: {
    query: is.text(100).maybe().about('Words of name, id, description, tags or source; the best fit first.'),
    route: secretFields.routeFilter,
    host: filledText(512)
      .maybe()
      .about('Filter by saved web host or site (not a permission). Use the host of the verified sign-in page.'),
    kind: is
      .oneOf(secretKinds)
      .maybe()
      .about(
        'Only entries or fields of this kind. Use totp for an authenticator code, input-sequence for a recorded pattern or keypad input.',
      ),
  },
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe: () => reversibleEffect('List the secrets catalog'),
  run(args, { services, runId, agent, mode }) {
    const [route, query] = [args.route?.trim().toLowerCase(), args.query?.trim() ?? ''];
    const host = args.host && (webHost(args.host) ?? throwBadRequest('Give a web host or an HTTP(S) URL.'));
    const isForOthers = readsForOthers(services, { runId });
    const members = membersByEntry(services, args.kind);
    const staying = matchSecrets(services, { runId }, query, host)
      .map((match) => ({ ...match, site: host ? siteMatchScore(host, match.entry.source ?? '') : 0 }))
      .filter(({ entry, site }) => (!host || site > 0) && (!args.kind || members.has(entry.id)));

    const inRoute = staying.filter(({ entry }) => !route || entry.route === route);
    const mostHeld = inRoute.reduce((most, { held }) => Math.max(most, held), 0);
    const others = staying.filter(
      ({ entry, exact, held }) => route && query && entry.route !== route && (exact || held >= mostHeld),
    );
    const fitting = [...inRoute, ...others].sort(
      (a, b) => b.site - a.site || Number(b.exact) - Number(a.exact) || b.held - a.held,
    );

    const found =
      inRoute.length > 0
        ? 'Entries of other routes that hold as many of the words are here too; each shows its route.'
        : `None in route ${route}; these are in other routes.`;
    const rest = fitting.length - maxShown;
    const more = query
      ? `${rest} more fit; more words or a route narrow it.`
      : `${rest} more are in the catalog; words or a route find them.`;
    return dropUndefined({
      found: others.length > 0 ? found : undefined,
      more: rest > 0 ? more : undefined,
      note: (isForOthers ? othersNote : note)(secretHandleNote(services.tools.specsFor(agent, mode))),
      folder: isForOthers ? undefined : secretsFolder(services),
      count: fitting.length,
      secrets: fitting.slice(0, maxShown).map(({ entry }) => {
        const own = members.get(entry.id) ?? [];
        return catalogRecord(entry, isForOthers ? own.map(({ hint: _, ...one }) => one) : own, fitting.length === 1);
      }),
    });
  },
});

/** The secrets of this kind, under their group's id or their own. A card is of use only with its holder and expiry. */
function membersByEntry(
  { secrets }: Pick<Services, 'secrets'>,
  kind: SecretKind | undefined,
): Map<string, SecretInfo[]> {
  const members = new Map<string, SecretInfo[]>();
  for (const secret of secrets.list()) {
    const ofKind = secret.kind === kind || secret.group?.kind === kind;
    if (kind && (!ofKind || secret.unreadable)) continue;
    const id = secret.group?.id ?? secret.id;
    members.set(id, [...(members.get(id) ?? []), secret]);
  }
  return members;
}

/**
 * An entry as `secrets.list` shows it; one alone is shown whole. `members` are the secret itself, or the fields of the group to
 * show.
 */
function catalogRecord(entry: SecretEntry, members: readonly SecretInfo[], isAlone = false) {
  const { id, label, description = '', kind, route, tags, source, lastUsedAt, uses } = entry;
  const max = isAlone ? Number.POSITIVE_INFINITY : maxShownDescription;
  const rest = (left: number) => `${left} more characters: secrets.list shows all when this entry alone fits the words`;
  return dropUndefined({
    id,
    name: label,
    description: textPortion(description, max, rest) || undefined,
    kind,
    route,
    tags,
    savedFrom: source,
    ...(entry.fields ? { fields: members.map(fieldRecord) } : { handle: secretHandle(id), hint: members[0]?.hint }),
    // What nobody used here may be in use on another PC.
    lastUsedOnThisPc: lastUsedAt === undefined ? undefined : new Date(lastUsedAt).toISOString(),
    usedOnThisPc: uses || undefined,
  });
}

function fieldRecord({ field, id, kind, hint }: SecretInfo) {
  const codeHint = `fills the current ${Number.parseInt(hint ?? '', 10) || 6}-digit code`;
  return dropUndefined({ field, handle: secretHandle(id), kind, hint: kind === 'totp' ? codeHint : hint });
}
