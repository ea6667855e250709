import type { WebTabCommand } from '../../common/desktop/web-tab-record.ts';
import { throwBadRequest } from '../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../common/json.ts';
import { isSpaceKey, isWebTabId } from '../../common/records/side-tabs.ts';

type Reader = (sent: JsonObject) => boolean;

const always = () => true;
/** These are of no tab. */
const tabless: WebTabCommand['action'][] = ['list', 'reopen', 'reveal'];
const isMaybe = (value: unknown) => value === undefined || typeof value === 'boolean';

const readers: Record<WebTabCommand['action'], Reader> = {
  list: always,
  hide: always,
  keep: always,
  close: always,
  leave: always,
  back: always,
  forward: always,
  reload: always,
  'hard-reload': always,
  stop: always,
  'allow-downloads': always,
  focus: always,
  'find-stop': always,
  mute: always,
  copy: always,
  paste: always,
  devtools: always,
  reopen: ({ space }) => isSpace(space),
  reveal: ({ file }) => Number.isInteger(file),
  open: ({ url, space }) =>
    (typeof url === 'string' || throwBadRequest('Enter a website address.')) && (space === undefined || isSpace(space)),
  show: ({ bounds, writing }) => isMaybe(writing) && (isPlace(bounds) || throwBadRequest('Invalid browser viewport.')),
  zoom: ({ step }) => step === 1 || step === -1 || step === 0,
  find: ({ text, next, forward }) => typeof text === 'string' && isMaybe(next) && isMaybe(forward),
  fill: ({ login, url }) => typeof login === 'string' && typeof url === 'string',
  'sign-in': ({ login }) => login === undefined || isLogin(login),
  pick: ({ on }) => typeof on === 'boolean',
};

export function readCommand(sent: unknown): WebTabCommand {
  const refuse = () => throwBadRequest('Invalid browser command.');
  if (!isPlainObject(sent) || typeof sent.action !== 'string' || !Object.hasOwn(readers, sent.action)) return refuse();
  const action = sent.action as WebTabCommand['action'];
  if (!tabless.includes(action) && !isWebTabId(sent.id)) return refuse();
  return readers[action](sent) ? (sent as unknown as WebTabCommand) : refuse();
}

function isSpace(space: unknown): boolean {
  return (typeof space === 'string' && isSpaceKey(space)) || throwBadRequest('Invalid browser space.');
}

function isLogin(login: unknown): boolean {
  return isPlainObject(login) && typeof login.username === 'string' && typeof login.password === 'string';
}

function isPlace(bounds: unknown): boolean {
  if (!isPlainObject(bounds)) return false;
  const { x, y, width, height, cut = 0 } = bounds;
  return (
    [x, y, width, height, cut].every(Number.isFinite) && Number(width) >= 1 && Number(height) >= 1 && Number(cut) >= 0
  );
}
