import { expect, test } from 'vitest';
import { AgentView } from '../../../common/browser/agent-view.ts';
import { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import { FakeDevtools } from '../../platform/fake/fake-devtools.ts';
import type { WebTab } from '../../platform/web-tabs.ts';
import { DevtoolsSession } from '../session/devtools-session.ts';
import { ConsoleLog } from './console-log.ts';
import { matchPattern } from './match-pattern.ts';
import { NetworkLog } from './network-log.ts';

const all = new AgentView(new HiddenBySite());

function watchedTab() {
  const devtools = new FakeDevtools();
  const cdp = new DevtoolsSession({ state: {}, devtools } as unknown as WebTab);
  return { devtools, console: new ConsoleLog(cdp), network: new NetworkLog(cdp) };
}

test('a pattern that would never end counts as plain text', () => {
  expect(matchPattern(['GET /a', 'POST /b'], '^(post|put)')).toEqual([false, true]);
  expect(matchPattern(['f(x)', 'g'], '(')).toEqual([true, false]);
  expect(matchPattern([`${'a'.repeat(60)}!`, 'Has (A+)+$ in it'], '(a+)+$')).toEqual([false, true]);
});

test('the console shows what was written, thrown and opened, the newest last', () => {
  const { devtools, console } = watchedTab();
  const call = (type: string, ...args: object[]) => devtools.emit('Runtime.consoleAPICalled', { type, args });
  expect(console.text({}, all)).toContain('No console messages since');
  devtools.emit('Page.frameNavigated', { frame: { id: 'top', url: 'https://shop.example/?token=abc#x' } });
  expect(console.text({ errorsOnly: true }, all)).toBe('No console messages match.');
  call('assert', { type: 'string', value: 'broken' });
  call('table', { type: 'object', description: 'Array(2)' }, { type: 'number', value: 7 });
  const description = ['TypeError: no', 'at 1', 'at 2', 'at 3', 'at 4'].join('\n');
  devtools.emit('Runtime.exceptionThrown', {
    exceptionDetails: { exception: { description }, url: 'https://a.example/b.js' },
  });
  const lines = console.text({}, all).replace(/ \d\d:\d\d:\d\d/g, '');
  expect(lines).toBe(
    `[page] navigated to https://shop.example/?token=hidden
[error] broken
[log] Array(2) 7
[error] TypeError: no
at 1
at 2
at 3 (https://a.example/b.js:1)`,
  );
  for (let at = 0; at < 400; at++) call('log', { type: 'string', value: `n${at}` });
  expect(console.text({ limit: 2 }, all)).toMatch(/^… 298 earlier entries\n.* n398\n.* n399$/);
});

test('a page that asks for addresses of megabytes has no time of this process', () => {
  const { devtools, network } = watchedTab();
  const url = `https://a.example/?${'a=b&'.repeat(450_000)}`;
  for (let at = 1; at <= 100; at++) {
    devtools.emit('Network.requestWillBeSent', { requestId: `${at}`, timestamp: at, request: { url } });
  }
  expect(network.text({ limit: 1 }, all)).toContain(' https://a.example/… [id=100]');
});

test('each step of a redirect is listed, and what hangs for long is waited for no more', () => {
  const { devtools, network } = watchedTab();
  const send = (url: string, timestamp: number, more: object = {}) =>
    devtools.emit('Network.requestWillBeSent', {
      requestId: '1',
      timestamp,
      type: 'Fetch',
      request: { url, method: 'GET' },
      ...more,
    });
  send('https://a.example/1', 1);
  send('https://a.example/2', 2, { redirectResponse: { status: 302 } });
  send('https://a.example/3', 3, { redirectResponse: { status: 307 } });
  expect(network.text({}, all)).toBe(
    `GET 302 fetch 1000 ms https://a.example/1 [id=1~1]
GET 307 fetch 1000 ms https://a.example/2 [id=1~2]
GET pending fetch https://a.example/3 [id=1]`,
  );
  expect([network.inflight(12), network.inflight(15), network.inflight()]).toEqual([1, 0, 1]);
  send('https://pay.example/frame', 4, { requestId: '2', type: 'Document', frameId: 'pay' });
  expect(network.inflight(4)).toBe(2);
  devtools.emit('Page.frameDetached', { frameId: 'pay', reason: 'swap' });
  expect(network.inflight(4)).toBe(1);
  const headers = { Cookie: 'sid=1', Accept: 'text/html' };
  devtools.emit('Network.responseReceived', {
    requestId: '1',
    response: { status: 404, mimeType: 'image/png', headers },
  });
  const body = { body: 'A'.repeat(409_600), base64Encoded: true };
  expect(network.detail('1', body, all)?.split('\n').slice(2)).toEqual([
    'Response headers:',
    '  Cookie: [hidden]',
    '  Accept: text/html',
    'Body: binary, 300.0 kB',
  ]);
  expect(network.text({ errorsOnly: true }, all)).toContain('404');
});
