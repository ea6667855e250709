import { expect, test } from 'vitest';
import { obeyedFile } from './obeyed-files.ts';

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
    expect(routes(names).map((route) => [route, obeyedFile(route)])).toEqual(routes(names).map((route) => [route, by]));
  }
  const texts =
    'build/plan.md src/index.ts config.md package.md makefiles/list.csv workspace.md requirementslist.txt .gitignore orders.json github/a.yml';
  expect(routes(texts).filter((route) => obeyedFile(route))).toEqual([]);
});
