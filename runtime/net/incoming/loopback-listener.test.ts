import { request } from 'node:http';
import { expect, onTestFinished, test } from 'vitest';
import { startLoopbackListener } from './loopback-listener.ts';

async function listen(path?: string) {
  const listener = await startLoopbackListener({
    ports: [0],
    path,
    verify: (query) => (query.has('bad') ? new Error('Bad.') : undefined),
  });
  onTestFinished(() => listener.close());
  const state = new URL(listener.address('https://a.example/', {})).searchParams.get('state');
  const get = (query: string, headers = {}, method = 'GET') =>
    new Promise<string>((resolve, reject) => {
      const url = listener.redirectUri + query.replace('$', `state=${state}`);
      request(url, { method, headers, agent: false }, async (answer) => {
        const page = (await answer.toArray()).join('');
        resolve(`${answer.statusCode} ${/<p>(.*)<\/p>/.exec(page)?.[1]}`);
      })
        .on('error', reject)
        .end();
    });
  return { listener, get };
}

test('only the answer to this sign-in ends it', async () => {
  const { listener, get } = await listen('');
  expect(await get('/favicon.ico')).toBe('404 Not here.');
  expect(await get('/?$&code=x', { host: 'localhost' })).toBe('400 Not here.');
  expect(await get('/?$&code=x', {}, 'POST')).toBe('400 Not here.');
  expect(await get('/?state=other&code=x')).toMatch(/^400 This is not the sign-in/);
  expect(await get('/?$&code=x')).toMatch(/^200 You're signed in/);
  expect(await listener.answer).toMatchObject({ code: 'x', redirectUri: `http://127.0.0.1:${listener.port}` });
  await expect(get('/?$&code=x')).rejects.toThrow('ECONNREFUSED');
});

test.each([
  ['?$&error=access_denied', 'The sign-in was cancelled.'],
  ['?$&error=server_error', 'The app did not finish the sign-in (server_error).'],
  ['?$&error=<b>', 'The app did not finish the sign-in.'],
  ['?$', 'The app did not finish the sign-in.'],
  ['?$&code=x&bad', 'Bad.'],
])('%s fails the sign-in', async (query, message) => {
  const { listener, get } = await listen();
  expect(await get(query)).toMatch(/Sign-in failed – go back to Tamsel\.$/);
  await expect(listener.answer).rejects.toThrow(message);
});
