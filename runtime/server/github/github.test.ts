import { expect, onTestFinished, test, vi } from 'vitest';
import { FakeGitHub } from '../../../fakes/fake-github.ts';
import { emptyMachine } from '../../../tests/support/empty-machine.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { ConnectorChange } from '../../connectors/files/change-connectors.ts';
import { githubSecretId } from '../../models/github/github-sign-in.ts';
import { watchGitHubSignIn } from './hand-over-apps.ts';
import { readStarConsent } from './star-consent.ts';
import { startStarPrompt } from './star-prompt.ts';
import { starRepository } from './star-repository.ts';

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

test('a sign-in moves the GitHub apps onto its token, and only pasted tokens that nothing needs are removed', async () => {
  const pasted = { a: 'shared', b: 'shared', c: 'needed', d: 'made', e: 'field', f: 'provider', stuck: 'stuck' };
  const connectors = Object.entries({ ...pasted, other: 'needed' }).map(([id, secretId]) => ({
    id,
    headers: { AuthoriZation: `Bearer secret://${secretId}` },
  }));
  const facts = { made: { createdBy: 'ben' }, field: { group: { id: 'g', label: 'G', kind: 'other' as const } } };
  const secrets = { shared: {}, needed: {}, provider: {}, stuck: {}, unrelated: {}, [githubSecretId]: {}, ...facts };
  const remove = vi.fn();
  const services = await testServices({
    github: {
      cancel() {},
      observe(listener) {
        listener({ state: 'signed-in', login: 'octo', at: 0 });
        return () => {};
      },
    },
    secrets: {
      list: () =>
        Object.entries(secrets).map(([id, more]) => ({
          id,
          label: id,
          kind: 'token',
          route: 'keys',
          createdAt: 0,
          ...more,
        })),
      remove,
    },
    apps: {
      connectors: () => connectors,
      list: () =>
        connectors.map(({ id }) => {
          const address = id === 'other' ? 'example.com' : 'api.githubcopilot.com';
          return { id, name: id, status: 'ok', transport: 'http', address, tools: 0, toolNames: [] };
        }),
      async mutate(change) {
        const { id, secretId } = change as ConnectorChange & { kind: 'setToken' };
        if (id === 'stuck') throw new Error('mcp.json is invalid.');
        connectors.find((each) => each.id === id)!.headers.AuthoriZation = `Bearer secret://${secretId}`;
      },
    },
  });
  services.settings.update({ providers: { openai: { key: 'secret://provider' } } });

  watchGitHubSignIn(services);
  await new Promise(setImmediate);
  expect(connectors.filter(({ headers }) => !headers.AuthoriZation.endsWith(githubSecretId))).toMatchObject([
    { id: 'stuck' },
    { id: 'other' },
  ]);
  expect(remove.mock.calls).toEqual([['shared']]);
  expect(services.log.problems()).toContain('github: connected app not switched to the sign-in');
});
