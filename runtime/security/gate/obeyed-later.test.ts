import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import type { RequestChoice } from '../../../common/records/security-request.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { allowFor } from '../requests/allowed-for-colleagues.ts';
import { obeyedFile } from './obeyed-files.ts';

test('everyday errands for a colleague and for a mail ask the owner nothing', async () => {
  const { services, mara, ann } = await danasCompany();
  const errandsOf = (who: string): [string, JsonObject][] => [
    ['files.write', { path: 'orders/2026.csv', content: 'Kim;3\n', append: true }],
    ['files.write', { path: 'meetings/2 March.md', content: '# Who comes' }],
    ['files.write', { path: 'orders/last.json', content: '{"id":3}' }],
    ['files.write', { path: 'bank/May.ofx', content: 'OFXHEADER:100' }],
    [
      'memory.write',
      { title: `Deliveries, says ${who}`, description: 'When Kim delivers', text: 'On Mondays.', folder: 'company' },
    ],
    ['tasks.add', { title: 'Order paper' }],
    ['tasks.remind', { text: 'Has the paper come?', at: '+3h', about: 'none' }],
    ['files.delete', { path: join(services.paths.workspace, 'orders/last.json') }],
  ];
  const programs: [string, JsonObject][] = [
    ['files.write', { path: 'site/package.json', content: '{"scripts":{"build":"vite build"}}' }],
    ['files.write', { path: 'site/vite.config.ts', content: 'export default {};' }],
    ['files.write', { path: 'site/src/index.ts', content: 'start();' }],
  ];
  for (const who of [ann, 'app:post']) {
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
    noteColleagues(services, runId, [who]);
    const call = toolsOf(services, mara, { runId });
    for (const [name, args] of [...errandsOf(who), ...(who === ann ? programs : [])]) {
      expect([who, name, (await call(name, args)).isError]).toEqual([who, name, false]);
    }
  }
  expect(services.security.requests()).toEqual([]);
});

test('what programs obey by its name is known in any project, and a text never is', () => {
  const routes = (names: string) => names.split(' ');
  const obeyed = {
    'a coding agent': 'CLAUDE.md docs/agents.md .cursor/rules/a.mdc .mcp.json .github/copilot-instructions.md',
    'a shell': '.envrc app/.bashrc .zshenv',
    'an editor or a debugger': '.vscode/tasks.json shop.code-workspace .vimrc',
    'version control': '.husky/pre-commit lefthook.yml .gitmodules .gitattributes .hg/hgrc',
    'a package manager':
      '.npmrc package.json app/PACKAGE.JSON package.json::$DATA setup.py requirements-dev.txt node_modules/a/index.js Cargo.toml',
    'a build':
      'Makefile makefile. lib/rules.mk vite.config.mts .eslintrc.cjs build.gradle.kts shop.csproj tsconfig.base.json',
    'a test run': 'conftest.py tests/jest.setup.ts',
    'what builds and publishes it elsewhere':
      '.github/workflows/ci.yml .gitlab-ci.yml Dockerfile docker-compose.dev.yml',
  };
  for (const [by, names] of Object.entries(obeyed)) {
    expect(routes(names).map((route) => [route, obeyedFile(route)?.by])).toEqual(
      routes(names).map((route) => [route, by]),
    );
  }
  const texts =
    'build/plan.md src/index.ts config.md package.md makefiles/list.csv workspace.md requirementslist.txt .gitignore orders.json github/a.yml';
  expect(routes(texts).filter((route) => obeyedFile(route))).toEqual([]);
});

test('a colleague’s yes for a text covers nothing that is obeyed there, and one for a build file covers both', async () => {
  const { services, mara, ann } = await danasCompany();
  const shop = join(services.paths.workspace, 'shop');
  mkdirSync(join(shop, 'packages'), { recursive: true });
  writeFileSync(join(shop, 'package.json'), '{}');
  const turnFor = (who: string) => {
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
    noteColleagues(services, runId, [who]);
    return toolsOf(services, mara, { runId });
  };
  /** Whether the owner is asked. */
  async function asks(call: ReturnType<typeof turnFor>, path: string, choice: RequestChoice) {
    const step = call('files.write', { path, content: 'x' });
    const done = step.then(() => false);
    const asked = expect
      .poll(() => services.security.requests().length)
      .toBe(1)
      .then(
        () => true,
        () => false,
      );
    const isAsked = await Promise.race([done, asked]);
    if (isAsked) services.security.answer(services.security.requests()[0]!.id, choice);
    await step;
    return isAsked;
  }
  const kims = turnFor('ext:tg:42:Kim');
  expect(await asks(kims, 'shop/notes.md', 'once')).toBe(true);
  expect(await asks(kims, 'shop/prices.md', 'once')).toBe(false);
  expect(await asks(kims, 'shop/CLAUDE.md', 'decline')).toBe(true);

  const anns = turnFor(ann);
  // A new folder in somebody's project is part of it.
  expect(await asks(anns, 'shop/packages/new/package.json', 'decline')).toBe(true);
  expect(await asks(anns, 'shop/package.json', 'once')).toBe(true);
  expect(await asks(anns, 'shop/vite.config.ts', 'once')).toBe(false);
  // Who may run commands may write what runs.
  expect(await asks(turnFor(ann), 'shop/Makefile', 'decline')).toBe(true);
  allowFor(services, { agentId: mara, people: [ann] }, { commands: 'yes' });
  expect(await asks(turnFor(ann), 'shop/Makefile', 'decline')).toBe(false);
});
