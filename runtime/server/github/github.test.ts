import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { githubSecretId } from '../../../common/methods/github.ts';
import { FakeGitHub } from '../../../fakes/fake-github.ts';
import { emptyMachine } from '../../../tests/support/empty-machine.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { handOverGitHubApps } from './hand-over-apps.ts';
import { readStarConsent, starRepository, startStarPrompt } from './star-prompt.ts';

const patient = { timeout: 20_000 };

async function starCompany(lapsedToken?: string) {
  const { services, ann } = await testCompany();
  const github = new FakeGitHub();
  const env = { TAMSEL_GITHUB_API: await github.listen(), TAMSEL_GITHUB_REPOSITORY: 'maker/project' };
  services.outside = emptyMachine(services.outside.home, env);
  onTestFinished(() => github.close());
  const token = async () => lapsedToken ?? github.token;
  const widget = { type: 'choice', id: 'tamsel-star', question: 'Star?', options: ['yes', 'no'], multi: true };
  return {
    services,
    ann,
    github,
    token,
    start: () => onTestFinished(startStarPrompt(services, token)),
    answer(answer: unknown, by = 'human') {
      const todo = { title: 'Star?', createdBy: 'system', assigneeKind: 'human', assigneeId: by, widget } as const;
      services.tasks.answer({ taskId: services.tasks.create(todo, { runtimeWidget: true }).id, answer, by });
    },
  };
}

test("the owner's yes stars the repository, once", async () => {
  const { services, ann, github, token, start, answer } = await starCompany();
  start();
  answer({ choices: ['yes'] }, ann);
  await new Promise(setImmediate);
  expect(await starRepository(services, token)).toBe('no-consent');

  answer({ choices: ['yes'] });
  await expect.poll(() => readStarConsent(services)?.starredAt, patient).toBeDefined();
  start();
  expect(await starRepository(services, token)).toBe('already');
  expect([...github.starred]).toEqual(['maker/project']);
  expect(github.requests).toMatchObject([{ headers: { 'user-agent': 'Tamsel', 'content-length': '0' } }]);
  expect([services.host.requests, services.log.problems()]).toEqual([[], []]);
});

test.for([{ choices: ['no'] }, { choices: ['yes', 'no'] }, { declined: true }])(
  '%j is a no, for good',
  async (given) => {
    const { services, github, start, answer } = await starCompany();
    answer(given);
    start();
    answer({ choices: ['yes'] });
    await new Promise(setImmediate);
    expect([readStarConsent(services)?.answer, github.requests, services.host.requests]).toEqual(['no', [], []]);
  },
);

test('a refusal, and no answer at all, are not taken for a star', async () => {
  const { services, github, token, start, answer } = await starCompany('lapsed');
  start();
  answer('yes');
  await expect.poll(() => services.log.problems(), patient).toEqual(['star: GitHub refused']);
  github.close();
  expect(await starRepository(services, token)).toBe('failed');
  expect(services.log.problems().at(-1)).toBe('star: GitHub not reached');
  expect(readStarConsent(services)).not.toHaveProperty('starredAt');
});

async function pastedTokens(more: JsonObject = {}) {
  const { services } = await testCompany();
  const tokens = ['shared', 'needed', 'made', 'provider', 'unrelated'];
  for (const id of tokens) {
    await services.secrets.save({
      id,
      label: id,
      kind: 'token',
      value: `gh-${id}`,
      createdBy: id === 'made' ? 'ben' : undefined,
    });
  }
  services.settings.update({ providers: { openai: { key: 'secret://provider' } } });
  const entryOf = (secretId: string, host = 'api.githubcopilot.com') => ({
    url: `https://${host}/mcp/`,
    headers: { AuthoriZation: `Bearer secret://${secretId}` },
  });
  const github = {
    a: entryOf('shared'),
    b: entryOf('shared'),
    c: entryOf('needed'),
    d: entryOf('made'),
    e: entryOf('provider'),
  };
  const entries = { ...github, other: entryOf('needed', 'example.com'), ...more };
  const file = join(services.paths.data, 'connectors', 'mcp.json');
  writeFileSync(file, JSON.stringify({ mcpServers: entries }));
  return {
    services,
    headersNow: () =>
      Object.values(JSON.parse(readFileSync(file, 'utf8')).mcpServers).map((entry) =>
        JSON.stringify((entry as JsonObject).headers),
      ),
    tokens,
  };
}

test('a sign-in moves the GitHub apps onto its token, and only pasted tokens that nothing needs are removed', async () => {
  const { services, headersNow, tokens } = await pastedTokens();
  expect(handOverGitHubApps(services)).toBe(5);
  const moved = `{"Authorization":"Bearer secret://${githubSecretId}"}`;
  expect(headersNow()).toEqual([...Array(5).fill(moved), '{"AuthoriZation":"Bearer secret://needed"}']);
  expect(tokens.filter((id) => !services.secrets.find(id))).toEqual(['shared']);
});

test('apps that cannot be moved keep their tokens', async () => {
  const { services, headersNow, tokens } = await pastedTokens({ broken: {} });
  const before = headersNow();
  expect(handOverGitHubApps(services)).toBe(0);
  expect([headersNow(), tokens.filter((id) => !services.secrets.find(id))]).toEqual([before, []]);
  expect(services.log.problems()).toContain('github: connected app not switched to the sign-in');
});
