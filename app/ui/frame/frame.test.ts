import { expect, test } from 'vitest';
import type { Account } from '../../../common/records/account.ts';
import type { HeldWork } from '../../../common/records/activity.ts';
import { backStep, type OpenLayers } from '../foundation/routes/back-step.ts';
import { parseRoute, routeHash } from '../foundation/routes/route.ts';
import { comboLabel } from '../foundation/shortcuts.ts';
import { clampSize, textSize } from '../foundation/text-size.ts';
import { type ConnectionFacts, connectionNotice } from './connection/connection-text.ts';
import { completeOrder, droppedOn } from './destinations/rail-order.ts';
import { isFullPull, replyPull, swipeKind } from './mobile/gestures.ts';
import { modelTrouble } from './notices/model-trouble.ts';
import { type PaletteEntry, paletteScore, rankEntries } from './palette/rank-entries.ts';

const now = new Date(2030, 0, 7, 12).getTime();
const inAnHour = now + 3_600_000;

test.each<[string, OpenLayers, string | undefined]>([
  ['#/chat/c', { overlay: true, sheet: true }, 'overlay'],
  ['#/calls', { cover: true }, 'cover'],
  ['#/calls/c', { panel: true }, 'panel'],
  ['#/calls/c', {}, '#/calls'],
  ['#/chat/c', { panel: true, area: true }, 'panel'],
  ['#/chat/c', { area: true }, 'area'],
  ['#/chat/c', {}, '#/chats'],
  ['#/team/a/work', {}, '#/team'],
  ['#/settings/models', {}, '#/settings'],
  ['#/tasks/1.1.1?owner=o', {}, '#/tasks?owner=o'],
  ['#/tasks', { panel: true }, undefined],
])('one step back from %s with %o', (hash, layers, result) => {
  const step = backStep(parseRoute(hash), layers);
  expect(step && ('go' in step ? routeHash(step.go) : step.close)).toBe(result);
});

test.each([
  ['close', 10],
  ['feb', 8],
  ['ruary', 6],
  ['team', 3],
  ['fbk', 1],
  ['fb', -1],
  ['lfb', -1],
])('the palette scores %s with %i', (query, score) => {
  expect(paletteScore({ group: 'Chats', label: 'Close the February books', hint: 'Team activity' }, query)).toBe(score);
});

test('the palette keeps the order among equals, and lists a page once', () => {
  const entry = (id: string, group: PaletteEntry['group'], label: string): PaletteEntry => ({
    id,
    group,
    label,
    icon: 'x',
    run() {},
  });
  const entries = [entry('a', 'Actions', 'Set up'), entry('c', 'Chats', 'Reset'), entry('s:a', 'Settings', 'Settings')];
  const byContent = [entry('s:a:holds', 'Settings', 'Settings'), entry('s:b:holds', 'Settings', 'Models')];
  expect(rankEntries(entries, 'set', byContent).map(({ id }) => id)).toEqual(['a', 's:a', 'c', 's:b:holds']);
  expect(rankEntries(Array(50).fill(entries[1]), '')).toHaveLength(14);
});

test.each<[Partial<ConnectionFacts>, string | undefined]>([
  [{ downSince: null }, undefined],
  [{ chatOpen: true }, undefined],
  [{ loaded: false }, 'Your PC not reachable · reconnecting by itself'],
  [{ loaded: false, isColleagues: true }, 'The company’s PC not reachable · reconnecting by itself'],
  [{ pc: 'Attic', cachedAt: now - 60_000 }, 'Attic not reachable · reconnecting by itself · as of 11:59'],
  [{ loaded: false, addressIsLost: true }, 'Your PC not reachable · scan the code again on the PC'],
  [
    { limit: inAnHour, loaded: false },
    'Your PC not reachable · the meeting server’s daily limit is used up · normal again by 13:00 at the latest',
  ],
  [{ desktop: true, loaded: false }, 'Tamsel’s engine is starting…'],
  [
    { desktop: true, loaded: false, engine: { state: 'starting', waitsFor: 'keyring' } },
    'Tamsel waits for your keyring · answer the system’s question for its password',
  ],
  [
    { desktop: true, loaded: false, engine: { state: 'starting', waitsFor: 'company', holder: 7 } },
    'This company is already running without a window (process 7) · end that process, and this window goes on by itself',
  ],
  [{ desktop: true, updating: true }, 'Tamsel installs an update · it opens again by itself'],
  [{ refused: 4401, chatOpen: true }, 'Your PC no longer accepts this phone'],
  [{ open: true, loadError: 'The connection to Tamsel was lost.' }, undefined],
])('the connection notice with %o', (facts, text) => {
  const away = { open: false, downSince: now, loaded: true, loadError: null, outdated: null, chatOpen: false, now };
  expect(connectionNotice({ ...away, ...facts })?.text).toBe(text);
});

const held: HeldWork = { cause: 'noModel', why: 'Because.', taskIds: [] };
const key: Account = {
  id: 'a',
  label: 'Key',
  provider: 'openai',
  auth: 'api_key',
  enabled: true,
  state: 'ok',
  priority: 0,
  detected: false,
  createdAt: 0,
};
const cooling = { ...key, coolingUntil: inAnHour };
const away: Account = { ...key, state: 'unreachable' };

test.each<[Partial<Parameters<typeof modelTrouble>[0]>, RegExp | undefined, string?]>([
  [{ held }, /It starts by itself when one can\.$/, 'Set up a model'],
  [{ held: { ...held, cause: 'paid', until: inAnHour } }, /paid use is off\. Next try today 13:00\.$/, 'Allow'],
  [{ held: { ...held, cause: 'notRunning', name: 'Ollama' } }, /^Ollama is not running on the PC\. Start Ollama/],
  [
    { held: { ...held, cause: 'notRunning', name: 'Ollama', host: '10.0.0.7' } },
    /^Ollama does not answer at 10\.0\.0\.7\. /,
  ],
  [{ held: { ...held, cause: 'keyRefused', name: 'OpenAI' } }, /OpenAI has no working API key\.$/, 'Enter a new key'],
  [{ accounts: [cooling] }, /used up until today 13:00$/, 'Use another account'],
  [{ accounts: [cooling, key] }, undefined],
  [{ accounts: [key], routing: { allowPaidFallback: false } }, /billed per use/, 'Allow'],
  [{}, /^No AI is connected yet – your team can't/, 'Connect'],
  [{ accounts: [away] }, /^Key cannot be reached – your team can't start\.$/],
  [{ accounts: [{ ...key, auth: 'cli', state: 'needs_login' }] }, /^Key needs a sign-in – /, 'Sign in'],
  [{ accounts: [{ ...key, enabled: false }] }, /^Key is switched off – /, 'Set up a model'],
  [{ team: 'your own agents' }, /your own agents can't start/, 'Connect'],
  [{ team: undefined }, undefined],
  [{ onTasksView: false }, undefined],
])('why the team cannot start, case %#', (facts, text, wayOut) => {
  const trouble = modelTrouble({ accounts: [], models: [], onTasksView: true, team: 'your team', now, ...facts });
  expect([trouble?.text, trouble?.wayOut]).toEqual([text && expect.stringMatching(text), wayOut]);
});

test('the rail mends a stored order, and a dropped item takes the place of its target', () => {
  const order = completeOrder(['team', 'gone', 'team', 'chats']);
  expect(order).toEqual(['team', 'chats', 'tasks', 'calls']);
  expect(droppedOn(order, 'team', 'tasks')).toEqual(['chats', 'tasks', 'team', 'calls']);
  expect(droppedOn(order, 'calls', 'chats')).toEqual(['team', 'calls', 'chats', 'tasks']);
});

test.each([
  [70, 0, 66, 'messages', false],
  [300, 0, 88, 'messages', false],
  [70, 40, 0, undefined, false],
  [-70, 10, 0, 'area', false],
  [10, 70, 0, undefined, true],
])('a finger that moved %i across and %i down', (dx, dy, ...meant) => {
  expect([replyPull({ dx, dy }), swipeKind({ dx, dy }), isFullPull({ dx, dy })]).toEqual(meant);
});

test('stored text sizes and the labels of keys', () => {
  expect(['15,6', 'abc', '', '99'].map((stored) => clampSize(stored, textSize))).toEqual([16, 14, 14, 24]);
  expect([comboLabel('mod+shift+f', true), comboLabel('mod++', false)]).toEqual(['⌘⇧F', 'Ctrl++']);
});
