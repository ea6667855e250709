// What a device let in or connected outlasts it: through that, a thief would still speak, or read along, once it is removed.
import { bridgeKinds } from '../../../common/bridges/bridge-kinds.ts';
import { externalName, isExternalId } from '../../../common/chats/external-ids.ts';
import type { RuntimeEvents } from '../../../common/events.ts';
import { humanId } from '../../../common/ids.ts';
import { tryParseJson } from '../../../common/json.ts';
import type { Account } from '../../../common/records/account.ts';
import { appName } from '../../../common/records/connected-app.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { BridgeStore } from '../../org/bridges/bridge-store.ts';
import type { Services } from '../../services.ts';
import { sharedTops } from '../../sync/files/data/data-path.ts';
import { callingDeviceId } from '../../visibility/caller.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { type LeftBehindNeeds, type LeftThing, leftFiles, leftRecords, places } from './left-behind.ts';

type OpenedWaysNeeds = LeftBehindNeeds &
  Pick<
    Services,
    | 'rootWatcher'
    | 'pcs'
    | 'clock'
    | 'db'
    | 'kv'
    | 'bus'
    | 'settings'
    | 'agents'
    | 'notifications'
    | 'chats'
    | 'tasks'
    | 'accounts'
    | 'apps'
    | 'people'
  >;

const ns = 'opened-ways';
/** In the keys of what `left-behind.ts` lists. As JSON, the ids in them follow when they move. */
const ofFile = 'file';
const maxNamed = 8;

interface Way {
  deviceId: string;
  /** Of whoever may speak in a chat. */
  conversationId?: string;
}

type Needs = Pick<Services, 'kv' | 'clock'>;

/** `id`: an outside agent, or a bridge whose writer may speak as the owner. */
export function noteOpenedWay({ kv, clock }: Needs, id: string, conversationId?: string): void {
  const deviceId = callingDeviceId();
  if (deviceId) kv.set(ns, id, { conversationId, deviceId } satisfies Way, clock.now());
}

/** A file that the person's PCs share has come from a device, or is written for it. */
export function noteLeftFile(needs: Needs, path: string): void {
  const top = sharedTops.find((each) => path.startsWith(`${each}/`));
  if (!top || typeof leftFiles[top] === 'string') return;
  noteOpenedWay(needs, JSON.stringify([ofFile, top, ...path.slice(top.length + 1).split('/')]));
}

/** Notes which device adds or changes what outlasts it, and names all of it once that device is removed. */
export function followOpenedWays(services: OpenedWaysNeeds): () => void {
  const { bus, accounts, apps } = services;
  const known = new Map<string, string>();
  const isNews = (id: string, target: unknown) => {
    const [before, now] = [known.get(id), JSON.stringify(target)];
    known.set(id, now);
    return before !== now;
  };
  const isNewAccount = (account: Account) => {
    const { provider, baseUrl, secretId, envVar, email } = account;
    return isNews(accountKey(account.id), [provider, baseUrl, secretId, envVar, email]) && !account.detected;
  };
  const isNewApp = (id: string) => isNews(appKey(id), apps.fingerprint(id));

  accounts.list().forEach(isNewAccount);
  for (const { id } of apps.list()) isNewApp(id);
  const stops = [
    services.rootWatcher.onWrite((path) => noteLeftFile(services, path)),
    ...lastingEvents.map((name) => followRecords(services, name, isNews)),
    bus.on('account.upserted', (account) => {
      if (isNewAccount(account)) noteOpenedWay(services, accountKey(account.id));
    }),
    bus.on('apps.changed', ({ id }) => {
      if (isNewApp(id)) noteOpenedWay(services, appKey(id));
    }),
    bus.on('device.upserted', ({ id, name, revokedAt }) => {
      if (revokedAt !== undefined) tellOpenedWays(services, { id, name });
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

const lastingEvents = Object.keys(leftRecords) as (keyof typeof leftRecords)[];

function followRecords<Name extends keyof typeof leftRecords>(
  services: OpenedWaysNeeds,
  name: Name,
  isNews: (id: string, state: unknown) => boolean,
): () => void {
  const kind: (typeof leftRecords)[Name] = leftRecords[name];
  const look = (event?: RuntimeEvents[Name]) => {
    for (const [id, state] of kind.read(services, event)) {
      const key = JSON.stringify([name, id]);
      if (isNews(key, state) && event) noteOpenedWay(services, key);
    }
  };
  look();
  return services.bus.on(name, look);
}

function leftThing(services: OpenedWaysNeeds, key: string): LeftThing | undefined {
  const parts = tryParseJson(key);
  const [kind = '', ...path] = Array.isArray(parts) ? parts.map(String) : [];
  if (kind === ofFile) {
    const [top, ...below] = path;
    const find = leftFiles[top as keyof typeof leftFiles];
    return typeof find === 'function' ? find(services, below) : undefined;
  }
  return leftRecords[kind as keyof typeof leftRecords]?.find(services, path[0] ?? '');
}

function tellOpenedWays(services: OpenedWaysNeeds, device: { id: string; name: string }): void {
  const { kv, notifications } = services;
  const opened = kv.list<Way>(ns).filter(({ value }) => value?.deviceId === device.id);
  const speakers = opened.flatMap(({ key, value }) => speakerIn(services, key, value?.conversationId) ?? []);
  const connected = opened.flatMap(({ key }) => connectionOf(services, key) ?? []);
  const left = opened.flatMap(({ key }) => leftThing(services, key) ?? []);
  for (const { key } of opened) kv.delete(ns, key);
  if (speakers.length + connected.length + left.length === 0) return;
  const leftAt = [...new Set(left.map(({ place }) => places[place]))];
  const isAllThere = leftAt.length === 1 && speakers.length + connected.length === 0;
  const said = [
    ...(speakers.length > 0 ? [`It let in ${listed(speakers)}: look in the details of the chat.`] : []),
    ...(connected.length > 0
      ? [`It connected ${listed(connected)}: look in Settings › Models and Settings › Apps.`]
      : []),
    ...(left.length > 0
      ? [
          `It wrote or changed ${listed([...new Set(left.map(({ name }) => name))])}: look in ${leftAt.map(({ label }) => label).join(', ')}.`,
        ]
      : []),
  ];
  // Each PC knows what came to it first.
  notifications.notify(
    { person: humanId },
    {
      kind: 'important',
      title: `${services.pcs.nameOf(device.id) ?? device.name} is out, but what it ${left.length > 0 ? 'left' : 'opened'} stays`,
      body: `${said.join(' ')} Remove what was not you.`,
      route: (isAllThere && leftAt[0]?.route) || '#/settings/devices',
    },
  );
}

function speakerIn(
  services: Pick<Services, 'db' | 'settings' | 'agents' | 'chats' | 'tasks' | 'people'>,
  id: string,
  conversationId?: string,
): string | undefined {
  if (!conversationId) return undefined;
  const chat = `in "${chatTitleOf(services, conversationId, humanId)}"`;
  if (isExternalId(id)) return services.chats.isMember(conversationId, id) ? `${externalName(id)} ${chat}` : undefined;
  const bridge = new BridgeStore(services.db).get(id);
  if (!bridge) return undefined;
  const { kind, owner, externalChatId } = bridge;
  if (!owner && !bridgeKinds[kind].isOwnersChat(externalChatId)) return undefined;
  return `the ${bridgeKinds[kind].name} account ${owner?.name ?? externalChatId}, as you, ${chat}`;
}

function connectionOf({ accounts, apps }: Pick<Services, 'accounts' | 'apps'>, key: string): string | undefined {
  const account = accounts.list().find(({ id }) => accountKey(id) === key);
  if (account) {
    const { label, baseUrl = '', email } = account;
    return withPlace(`models by ${label}`, tryParseUrl(baseUrl)?.host ?? email);
  }
  const app = apps.list().find(({ id }) => appKey(id) === key);
  return app && withPlace(`the app ${appName(app)}`, app.address);
}

function withPlace(name: string, place = ''): string {
  return place && !name.endsWith(` ${place}`) ? `${name} (${place})` : name;
}

function listed(names: readonly string[]): string {
  const more = names.length > maxNamed ? [countOf(names.length - maxNamed, 'other')] : [];
  return [...names.slice(0, maxNamed), ...more].join(', ');
}

const accountKey = (id: string) => `account:${id}`;
const appKey = (id: string) => `app:${id}`;
