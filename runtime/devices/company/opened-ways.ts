// What a device let in or connected outlasts it: through that, a thief would still speak, or read along, once it is removed.
import { isPrivateTelegramChat } from '../../../common/bridges/telegram-forms.ts';
import { externalName, isExternalId } from '../../../common/chats/external-ids.ts';
import { humanId } from '../../../common/ids.ts';
import type { Account } from '../../../common/records/account.ts';
import { appName } from '../../../common/records/connected-app.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { BridgeStore } from '../../org/bridges/bridge-store.ts';
import { chatTitleOf } from '../../org/chats/chat-title-of.ts';
import { callingDeviceId } from '../../security/caller.ts';
import type { Services } from '../../services.ts';

type OpenedWaysNeeds = Pick<
  Services,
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

/** Notes which device adds or changes a way to models or an app, and names all of it once that device is removed. */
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

function tellOpenedWays(services: OpenedWaysNeeds, device: { id: string; name: string }): void {
  const { kv, notifications } = services;
  const opened = kv.list<Way>(ns).filter(({ value }) => value?.deviceId === device.id);
  const speakers = opened.flatMap(({ key, value }) => speakerIn(services, key, value?.conversationId) ?? []);
  const connected = opened.flatMap(({ key }) => connectionOf(services, key) ?? []);
  for (const { key } of opened) kv.delete(ns, key);
  if (speakers.length + connected.length === 0) return;
  const said = [
    ...(speakers.length > 0 ? [`It let in ${listed(speakers)}: look in the details of the chat.`] : []),
    ...(connected.length > 0
      ? [`It connected ${listed(connected)}: look in Settings › Models and Settings › Apps.`]
      : []),
  ];
  // Each PC knows what came to it first.
  notifications.notify(
    { person: humanId },
    {
      kind: 'important',
      title: `${device.name} is out, but what it opened stays`,
      body: `${said.join(' ')} Remove what was not you.`,
      route: '#/settings/devices',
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
  const { owner, externalChatId = '' } = new BridgeStore(services.db).get(id) ?? {};
  const speaksAsOwner = owner !== undefined || isPrivateTelegramChat(externalChatId);
  return speaksAsOwner ? `the Telegram account ${owner?.name ?? externalChatId}, as you, ${chat}` : undefined;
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
