import { dropUndefined } from '../../../common/columns.ts';
import type { CalendarKind, SignInKind } from '../../../common/connectors/calendar-kinds.ts';
import { mailServiceNames, mailServices } from '../../../common/connectors/mail-services.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { humanId } from '../../../common/ids.ts';
import type { CalendarSourceView } from '../../../common/records/calendar-source.ts';
import { secretHandleIds, secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { joined, quoted } from '../../../common/text/wording.ts';
import { hostOfAddress } from '../../net/sites.ts';
import { gateNames } from '../../security/gate/gate-names.ts';
import { approveReceiver } from '../../security/secrets/tools/approve-receiver.ts';
import { useSecrets } from '../../security/secrets/tools/use-secrets.ts';
import type { Services } from '../../services.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { isRoomId, roomIdOf } from '../who/calendar-who.ts';

/** The action that connects a calendar of each kind. */
const connects = {
  ics: 'add_ics',
  google: 'google',
  microsoft: 'microsoft',
  caldav: 'caldav',
} as const satisfies Record<CalendarKind, string>;

const fields = {
  action: is
    .oneOf(['list', 'remove', 'sync', ...Object.values(connects)])
    .about(
      'list (also room ids and, per calendar, meetingKinds: the links it makes – meet, teams; microsoft/google: configured, connected), add_ics, remove, sync, google or microsoft: a sign-in link for the person when this app can sign in there (list shows configured), or caldav: connect an account by address and app password.',
    ),
  url: is
    .text(2000)
    .maybe()
    .about(
      "An https ICS address – Google's secret iCal address and Outlook's published one work –, or a secret://<id> handle that holds it.",
    ),
  label: is.text(80).maybe(),
  sourceId: is.text(100).maybe().about('For remove or sync; sync without it: all.'),
  room: filledText(80).maybe().about('The room it belongs to.'),
  address: is.text(254).maybe().about("caldav: the account's e-mail address (or its login name when server is given)."),
  password: is
    .text(200)
    .maybe()
    .about(
      'caldav: the app password as a secret://<id> handle only – the person (or secrets.save) stores it first; never the password itself.',
    ),
  server: is
    .text(300)
    .maybe()
    .about('caldav: the server when the address does not tell it, such as https://cloud.example.org for a Nextcloud.'),
  user: is.text(254).maybe().about('caldav: the login name when it is not the address.'),
};

type Args = ReadOf<typeof fields>;

const onlyIcsRooms = 'Rooms are read-only ICS calendars here.';
const linkNote = 'I send this link to the person; the calendar appears once they confirm.';

const wishes: Record<Args['action'], string | undefined> = {
  list: undefined,
  sync: undefined,
  add_ics: 'connect a calendar by its link',
  caldav: 'connect a calendar with its password',
  google: 'make a link to connect a Google calendar',
  microsoft: 'make a link to connect an Outlook calendar',
  remove: 'disconnect the calendar',
};

const otherCaldav = mailServiceNames(({ name, caldav }) => caldav !== null && name !== mailServices.icloud.name);

/** It shows or reads again what is connected already. */
const isLook = (action: Args['action']) => action === 'list' || action === 'sync';

export const connectCalendarTool = defineTool({
  name: 'calendar.connect',
  description: `Lists, adds, syncs or removes the connected calendars of the person and of rooms. An added calendar shows on the Tasks page, calendar.list reads it, and calendar.meeting writes into the ones that can. Which way to connect:
- Outlook, Microsoft 365 or Teams: microsoft (a sign-in link for the person), else the calendar's published ICS address.
- iCloud (with an app-specific password from Apple's account page), ${otherCaldav.join(', ')}, Nextcloud: caldav.
- Google: google (a sign-in link) when this app has the person's own Google client, else the secret address in iCal format (Google Calendar › Settings › the calendar › Integrate calendar), which I read where that Google account is signed in (the person's pane or their Chrome).
- Anything else: add_ics with its https ICS address (read only).`,
  fields,
  category: 'write_local',
  does: ({ action }) => (isLook(action) ? 'reads' : 'changes'),
  shows: 'theirs',
  needs: {
    secrets: true,
    more: ({ action, url = '' }, { services, runId }) => [
      // Which calendars the owner has is not for others to learn.
      ...(isLook(action) && !colleagueView(services, runId) ? [] : [{ capability: 'accounts' } as const]),
      ...(action === 'add_ics' && !secretIdOf(url)
        ? [{ capability: 'web', site: hostOfAddress(url.trim()), address: url.trim() } as const]
        : []),
    ],
    byOt: [
      'calendar.addIcs',
      'calendar.addCaldav',
      'calendar.connectGoogle',
      'calendar.connectMicrosoft',
      'calendar.setPassword',
      'calendar.updateSource',
      'calendar.removeSource',
    ],
  },
  refusedNow(context, args) {
    const isOfPerson = ['google', 'microsoft', 'caldav'].includes(args.action);
    if (args.room && isOfPerson) return `Nothing was connected: ${onlyIcsRooms} Its address goes in with add_ics.`;
    checks[args.action]?.(args, context);
    return undefined;
  },
  hideArgs: ['url', 'password'],
  describe: ({ action, label, sourceId }) => ({
    summary: joined(' ', [`Connected calendars: ${action}`, label && quoted(label, 60), sourceId]),
    wish: joined(' ', [wishes[action], label && quoted(label, 60), action === 'remove' && sourceId]),
    reversible: true,
    external: action !== 'list',
  }),
  run: (args, context) => actions[args.action](args, context),
});

/** Of what each action needs. They throw. */
const checks: Partial<Record<Args['action'], (args: Args, context: ToolContext) => void>> = {
  add_ics({ url = '', room }) {
    if (!url.trim()) throwBadRequest("Give url: the calendar's https ICS address.");
    if (room && !roomIdOf(room)) throwBadRequest('Give room as a name with letters or digits ("Meeting room 2").');
  },
  remove({ sourceId }, { services: { calendarSources } }) {
    if (!sourceId) throwBadRequest('Give sourceId (action "list" shows them).');
    if (!calendarSources.nameOf(sourceId))
      throwBadRequest('No calendar with this sourceId (action "list" shows them).');
  },
  google: (_, { services }) => checkSignIn(services, 'google'),
  microsoft: (_, { services }) => checkSignIn(services, 'microsoft'),
  caldav({ address = '', password = '' }) {
    if (!address.trim()) throwBadRequest("Give address: the account's e-mail address (or its login name with server).");
    if (!secretIdOf(password)) {
      throwBadRequest(
        'Give password as a secret://<id> handle: the person (or secrets.save) stores the app password first; I never take it as text.',
      );
    }
  },
};

const actions: Record<Args['action'], (args: Args, context: ToolRun) => unknown> = {
  list: (_, { services: { calendar, calendarSources } }) => {
    const all = calendarSources.listWithRooms(humanId);
    const roomNames = calendar.repo.roomNames();
    const rooms = [...new Set(all.map(({ ownerId }) => ownerId))].filter(isRoomId).map((id) => ({
      id,
      name: roomNames.get(id) ?? id,
      sources: all.filter(({ ownerId }) => ownerId === id).map(sourceView),
    }));
    return dropUndefined({
      sources: all.filter(({ ownerId }) => ownerId === humanId).map(sourceView),
      rooms: rooms.length > 0 ? rooms : undefined,
      google: calendarSources.signIns.google.status(),
      microsoft: calendarSources.signIns.microsoft.status(),
    });
  },

  async add_ics({ url = '', label, room: roomName }, context) {
    const room = roomName && roomIdOf(roomName);
    const { fill } = await useSecrets(context, [url]);
    const filled = fill(url).trim();
    for (const id of secretHandleIds(url))
      await approveReceiver(context, id, hostOfAddress(filled) ?? '', 'Request to ');
    const link = { url: filled, label: label?.trim() || roomName?.trim(), room: room || undefined };
    const source = sourceView(await context.services.calendarSources.addIcs(link, humanId));
    return room ? { ok: true, source, room, note: onlyIcsRooms } : { ok: true, source };
  },

  async remove({ sourceId = '' }, { services }) {
    await services.calendarSources.remove(sourceId);
    return { ok: true };
  },

  sync: async ({ sourceId }, { services }) => ({
    ok: true,
    sources: (await services.calendarSources.sync(sourceId || undefined, 'agent')).map(sourceView),
  }),

  google: (_, { services }) => signInLink(services, 'google'),
  microsoft: (_, { services }) => signInLink(services, 'microsoft'),

  async caldav({ address = '', password = '', server, user, label }, context) {
    const site = hostOfAddress(server?.trim() || address.trim().replace(/^.*@/, '')) ?? '';
    const { fill } = await useSecrets(context, [password], { site });
    const account = {
      address: address.trim(),
      password: fill(password.trim()),
      server: server?.trim() || undefined,
      user: user?.trim() || undefined,
      label: label?.trim() || undefined,
    };
    const source = await context.services.calendarSources.addCaldav(account, humanId);
    return { ok: true, source: sourceView(source) };
  },
};

function checkSignIn({ calendarSources }: Services, kind: SignInKind): void {
  const { whyNot } = calendarSources.signIns[kind];
  if (whyNot) throwBadRequest(`${whyNot} add_ics takes it.`);
}

/** The service sends the person's yes to this very PC. */
async function signInLink(services: Services, kind: SignInKind) {
  const signIn = services.calendarSources.signIns[kind];
  const { authUrl: link } = await signIn.connect();
  const where = `The link works only in a browser on ${gateNames(services).pc}, not on a phone or another PC.`;
  return { ok: true, link, note: linkNote, where };
}

function sourceView({
  id,
  kind,
  label,
  status,
  visible,
  writable,
  meetingKinds,
  lastSyncAt,
  error,
  unclear,
}: CalendarSourceView) {
  return dropUndefined({
    id,
    kind,
    label,
    status,
    visible,
    writable,
    meetingKinds: meetingKinds?.length ? meetingKinds : undefined,
    lastSync: lastSyncAt === undefined ? undefined : new Date(lastSyncAt).toISOString(),
    error,
    lacks:
      unclear && `The later dates of ${countOf(unclear, 'repeating appointment')}: how they repeat is not understood.`,
  });
}
