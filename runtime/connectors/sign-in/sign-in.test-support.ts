import { onTestFinished } from 'vitest';
import { asObject } from '../../../common/json.ts';
import { FakeSignInServer } from '../../../fakes/fake-sign-in-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { type ModelFetch, streamFetch } from '../../net/outgoing/stream-fetch.ts';
import { McpAuthRequired } from '../mcp/mcp-errors.ts';
import { fakeApp } from '../mcp/open-app.test-support.ts';
import { createAppSignIn, type SignInRequest } from './app-sign-in.ts';
import { AppsKv } from './apps-kv.ts';

/** The web, where every sign-in server gives its clients a secret. */
const withClientSecrets: ModelFetch = async (url, init) => {
  const answer = await streamFetch(url, init);
  if (!url.includes('/oauth-authorization-server')) return answer;
  return Response.json({
    ...asObject(await answer.json()),
    token_endpoint_auth_methods_supported: ['client_secret_post'],
  });
};

/** An app that wants a sign-in, and a person's browser that goes through it. */
export async function appWithSignIn({ clientSecrets = false } = {}) {
  const services = await testServices();
  // It would revoke what was granted to an app that no connector file names.
  await services.apps.stop();
  const { secrets, clock } = services;
  const kv = new AppsKv(services.kv, clock);
  const { app, url } = await fakeApp();
  const server = new FakeSignInServer();
  onTestFinished(() => server.close());
  const resourceMetadata = await server.listen(url);
  app.tokens = server.accessTokens;
  app.challenge = `Bearer resource_metadata="${resourceMetadata}"`;

  const fetchDetails = clientSecrets ? withClientSecrets : streamFetch;
  const signIn = createAppSignIn({ secrets, kv, clock, fetch: fetchDetails, clientName: 'Tamsel' });
  onTestFinished(() => signIn.close());
  const begin = (request: Partial<SignInRequest> = {}) => {
    const challenge = new McpAuthRequired(401, { resourceMetadata });
    return signIn.begin({ appId: 'notes', appName: 'Notes', challenge, resourceUrl: url, ...request });
  };
  /** Signs in, and gives what the browser shows in the end. */
  const agree = async (request?: Partial<SignInRequest>) => {
    const { authUrl, done } = await begin(request);
    const page = await (await fetch(authUrl)).text();
    await done;
    return page;
  };
  return { services, kv, app, url, server, signIn, begin, agree };
}
