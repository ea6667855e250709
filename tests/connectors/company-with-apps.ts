import { onTestFinished } from 'vitest';
import type { NewServerEntry } from '../../common/connectors/server-entry.ts';
import type { JsonObject } from '../../common/json.ts';
import { FakeMcpApp } from '../../fakes/fake-mcp-app.ts';
import { FakeSignInServer } from '../../fakes/fake-sign-in-server.ts';
import { talkToModel } from '../support/talk-to-model.ts';

/** A company whose agent, by `use`, calls one tool the way a model reaches it, and tells the answer. */
export async function companyWithApps() {
  const company = await talkToModel();
  const { page, model, say, runsAre } = company;
  let turns = 0;
  return {
    ...company,
    add: (name: string, entry: NewServerEntry) => page.call('apps.add', { entries: [{ name, entry }] }),
    app: async () => (await page.call('apps.list'))[0],
    async use(tool: string, args: JsonObject = {}, meanwhile?: () => unknown): Promise<string> {
      model.reply({ tool: 'tools.call', args: { name: tool, args } }, 'Done.');
      await say('Go on');
      await meanwhile?.();
      await runsAre(...Array<'done'>(++turns).fill('done'));
      return model.requests.at(-1)?.results.at(-1)?.text ?? '';
    },
  };
}

/** An app on the network that wants a sign-in, and the server where the person gives it. */
export async function appWithSignIn() {
  const app = new FakeMcpApp();
  const server = new FakeSignInServer();
  onTestFinished(() => {
    app.close();
    server.close();
  });
  const url = await app.listen();
  const resourceMetadata = await server.listen(url);
  app.tokens = server.accessTokens;
  app.challenge = `Bearer resource_metadata="${resourceMetadata}"`;
  return { remote: app, server, url };
}
