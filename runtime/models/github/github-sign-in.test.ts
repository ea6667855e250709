import { expect, onTestFinished, test } from 'vitest';
import { FakeGitHub } from '../../../fakes/fake-github.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { GitHubSignIn } from './github-sign-in.ts';

async function signingIn(polls: object[], code: object = {}) {
  const github = new FakeGitHub();
  const address = await github.listen();
  onTestFinished(() => github.close());
  github.deviceFlow = {
    code: { device_code: 'd', user_code: 'AB-12', verification_uri: `${address}/login/device`, ...code },
    polls,
  };
  const services = await testServices(
    {},
    { TAMSEL_GITHUB_API: address, TAMSEL_GITHUB_WEB: address, TAMSEL_GITHUB_CLIENT_ID: 'app' },
  );
  const waits: number[] = [];
  services.github = new GitHubSignIn(services, {
    set: (poll, ms) => setImmediate(() => [waits.push(ms), services.clock.advance(ms), poll()]),
    clear() {},
  });
  const ended = new Promise((resolve) => services.github.observe((view) => view.state !== 'waiting' && resolve(view)));
  return { services, github, waits, ended, begin: () => callMethod(services, 'github.signIn') };
}

test('the device flow waits as GitHub asks, and the token goes into the vault alone', async () => {
  const { services, github, waits, ended, begin } = await signingIn([
    { error: 'authorization_pending' },
    { error: 'slow_down', interval: 7 },
    { access_token: 'fake-github-token' },
  ]);
  expect(await begin()).toMatchObject({ state: 'waiting', userCode: 'AB-12' });
  expect(await ended).toEqual({ state: 'signed-in', login: 'octo', at: services.clock.now() });
  expect([waits, await services.github.token()]).toEqual([[5000, 5000, 10_000], github.token]);
  expect(await callMethod(services, 'github.signOut')).toEqual({ state: 'signed-out' });
  expect(services.secrets.list()).toEqual([]);
});

test.each([
  [[{ error: 'access_denied' }], 'The sign-in was cancelled on GitHub.'],
  [[{ error: 'authorization_pending' }], 'The code expired. Start the sign-in again.'],
  [[{ access_token: 'unknown' }], 'Signed in on GitHub, but Tamsel could not store the sign-in. Try again.'],
])('the polls %j end the flow in plain words', async (polls, error) => {
  const { ended, begin } = await signingIn(polls, { expires_in: 20 });
  await begin();
  expect(await ended).toEqual({ state: 'signed-out', error });
});

test('the person is sent to no page outside GitHub', async () => {
  const { begin } = await signingIn([], { verification_uri: 'https://example.com/login/device' });
  await expect(begin()).rejects.toThrow('GitHub sent no sign-in code.');
});

test('where GitHub knows no client id, no sign-in is offered, and people read what goes instead', async () => {
  const services = await testServices();
  const error = expect.stringContaining('"Add by address" connects');
  expect(await callMethod(services, 'github.status')).toEqual({ state: 'signed-out', noApp: true, error });
  await expect(callMethod(services, 'github.signIn')).rejects.toThrow('"Add by address" connects');
});
