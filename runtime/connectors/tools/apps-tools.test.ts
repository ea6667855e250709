import { expect, test } from 'vitest';
import { McpTransportError } from '../mcp/mcp-errors.ts';
import { playedCompany, server } from '../played-apps.test-support.ts';

test('the catalogue is searched by every word', async () => {
  const { call } = await playedCompany();
  const found = async (query?: string) =>
    ((await call('apps.catalog', { query })).structured as { name: string }[]).map(({ name }) => name);
  expect(await found('issues')).toEqual(['Linear', 'GitHub', 'Jira & Confluence', 'Sentry']);
  expect(await found('github repositories')).toEqual(['GitHub', 'DeepWiki']);
  expect(await found('ISSUES  JIRA')).toEqual(['Jira & Confluence']);
  expect(await found()).toHaveLength(20);
  expect((await call('apps.catalog', { query: 'x'.repeat(101) })).isError).toBe(true);
});

test('the one app that needs it is connected again', async () => {
  const { call, played, services } = await playedCompany({ mcp: { A: server, B: server } });
  await services.apps.idle();
  expect((await call('apps.reconnect')).text).toBe('No connector needs reconnecting right now.');
  expect((await call('apps.reconnect', { id: 'c' })).text).toBe('No connector "c". Connectors: a (ok), b (ok)');
  played.refuse = () => new McpTransportError('The app could not be reached.');
  expect(await call('apps.reconnect', { id: 'a' })).toMatchObject({
    isError: true,
    text: 'A (a) is still not connected (error): The app could not be reached.',
  });
  await services.apps.reconnect('b');
  expect((await call('apps.reconnect')).text).toMatch(/^Several connectors need it – name one with id: a \(error\), b/);
  played.refuse = () => undefined;
  await services.apps.reconnect('b');
  expect((await call('apps.reconnect')).text).toBe('A (a) is connected again – 2 tools.');
});
