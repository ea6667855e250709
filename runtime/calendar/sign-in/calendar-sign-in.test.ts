import { expect, onTestFinished, test, vi } from 'vitest';
import { deferred } from '../../../common/deferred.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { CalendarSource } from '../../../common/records/calendar-source.ts';
import { FakeCalendarSignIn } from '../../../fakes/fake-calendar-sign-in.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { type ClientChoice, googleClients, microsoftClients } from './client-choice.ts';
import { LoopbackConsent } from './loopback-consent.ts';
import { revokeToken } from './oauth-tokens.ts';
import { googleSignIn, microsoftSignIn } from './presets.ts';

async function calendarSignIn(kind: 'google' | 'microsoft' = 'google', env = {}) {
  const server = new FakeCalendarSignIn();
  onTestFinished(() => server.close());
  const services = await testServices({}, { ...(await server.listen()), ...env });
  const [rows, states] = [new Map<string, CalendarSource>(), new Map<string, JsonObject>()];
  const parts = {
    sources: {
      list: () => [...rows.values()],
      insert: (source: CalendarSource) => void rows.set(source.id, source),
      patch: (id: string, fields: object) => void rows.set(id, { ...rows.get(id), ...fields } as CalendarSource),
      state: (id: string) => states.get(id) ?? {},
      setState: (id: string, state: JsonObject) => void states.set(id, state),
    },
    selfPc: () => 'pc_1',
    changed: vi.fn(),
    connected: vi.fn(),
  };
  const { addresses } = services.outside;
  const isGoogle = kind === 'google';
  const preset = isGoogle ? googleSignIn(addresses) : microsoftSignIn(addresses);
  const clients = isGoogle ? googleClients(services) : microsoftClients(services);
  const consent = new LoopbackConsent(services, parts, { preset, clients });
  onTestFinished(() => consent.stop());
  const signIn = async (clientId = 'mine') => {
    const { authUrl } = await consent.connect(clientId);
    await fetch(authUrl);
    await vi.waitFor(() => expect(consent.waiting).toBe(false));
    return parts.sources.list()[0];
  };
  return { server, services, parts, states, preset, consent, signIn };
}

test('a Google account is connected, renewed together, and signed in again', async () => {
  const { server, services, parts, states, preset, consent, signIn } = await calendarSignIn();
  const source = await signIn();
  expect(source).toMatchObject({ label: 'Google Calendar', status: 'ok', pcDeviceId: 'pc_1', writable: true });
  const { id = '', secretId = '' } = source ?? {};
  expect(states.get(id)).toMatchObject({ clientId: 'mine', scopes: preset.scopes });
  expect(await consent.tokens.access(id, secretId)).toBe('access-1');

  const renewed = [consent.tokens.access(id, secretId, true), consent.tokens.access(id, secretId, true)];
  expect(await Promise.all(renewed)).toEqual(['access-2', 'access-2']);
  expect(server.asked.at(-1)).toEqual({ grant_type: 'refresh_token', refresh_token: 'refresh-1', client_id: 'mine' });
  expect(await consent.tokens.refreshToken(secretId)).toBe('refresh-2');

  parts.sources.patch(id, { syncToken: 'old', status: 'reconnect' });
  expect(await signIn('another')).toMatchObject({ id, secretId, syncToken: null, status: 'ok' });
  expect(parts.connected.mock.calls).toEqual([[id], [id]]);
  expect(JSON.stringify([services.log.entries, [...states]])).not.toMatch(/(access|refresh)-\d|the-code/);
  await revokeToken(preset, 'refresh-3');
  expect(server.revoked).toEqual(['refresh-3']);
});

test('a renewal that a new sign-in overtakes stores nothing', async () => {
  const { server, consent, signIn } = await calendarSignIn();
  const { id = '', secretId = '' } = (await signIn()) ?? {};
  const pause = deferred<void>();
  server.pause = pause.promise;
  const late = consent.tokens.access(id, secretId, true);
  await vi.waitFor(() => expect(server.asked).toHaveLength(2));
  server.pause = undefined;
  await signIn();
  pause.resolve();
  expect(await late).toBe('access-3');
  expect([await consent.tokens.access(id, secretId), await consent.tokens.refreshToken(secretId)]).toEqual([
    'access-2',
    'refresh-2',
  ]);
});

test.each([
  [{ answer: { scope: 'User.Read offline_access' } }, 'Microsoft calendar access was not granted.'],
  [{ answer: { refresh_token: undefined } }, 'Microsoft did not grant offline access. Try again.'],
  [{ failure: { status: 401, error: 'invalid_client' } }, 'Microsoft refused the client ID or client secret.'],
  [{ failure: { status: 500, error: 'x' } }, 'Microsoft sign-in failed (HTTP 500).'],
  [{ failure: { status: 400, error: 'invalid_grant' } }, 'Outlook was not connected.'],
])('a sign-in that ends with %o connects nothing', async (behaviour, message) => {
  const { server, parts, consent, signIn } = await calendarSignIn('microsoft', { TAMSEL_MICROSOFT_APP_ID: 'built-in' });
  Object.assign(server, behaviour);
  expect(await signIn('built-in')).toBeUndefined();
  expect(consent.lastError).toMatch(new RegExp(`^${message.replace(/[().]/g, '\\$&')} If your work or school`));
  expect(parts.changed).toHaveBeenCalledOnce();
});

test('a refresh token that no longer holds asks for a new sign-in', async () => {
  const { server, consent, signIn } = await calendarSignIn();
  const { id = '', secretId = '' } = (await signIn()) ?? {};
  await expect(consent.tokens.access(id, 'gone', true)).rejects.toThrow('Google sign-in expired. Connect again.');
  server.failure = { status: 400, error: 'invalid_grant' };
  await expect(consent.tokens.access(id, secretId, true)).rejects.toMatchObject({ name: 'ReconnectNeeded' });
});

test('the person’s own app comes first, with its own secret', async () => {
  const builtIn = { TAMSEL_GOOGLE_APP_ID: 'built-in', TAMSEL_GOOGLE_APP_SECRET: 'theirs' };
  const services = await testServices({}, { ...builtIn, OSTREL_GOOGLE_CLIENT_SECRET: 'from-env' });
  const ask = async (clients: ClientChoice, id?: string) => (await clients.client(id)).clientSecret;
  const clients = googleClients(services);
  expect([clients.clientId(), await ask(clients), await ask(clients, 'x')]).toEqual(['built-in', 'theirs', 'from-env']);
  const { id } = await services.secrets.save({ label: 'My app', kind: 'token', value: 'my-secret' });
  services.settings.update({ calendar: { googleClientId: 'own', googleSecretId: id } });
  expect([clients.clientId(), await ask(clients), await ask(clients, 'built-in')]).toEqual([
    'own',
    'my-secret',
    'theirs',
  ]);

  const none = googleClients(await testServices({}, { ...builtIn, OSTREL_OAUTH_BUILT_IN: ' OFF ' }));
  expect(none.clientId()).toBeUndefined();
  await expect(none.client()).rejects.toThrow('Google Calendar needs a client ID first.');
});
