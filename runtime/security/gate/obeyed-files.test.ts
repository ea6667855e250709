import { expect, test } from 'vitest';
import { isObeyedFile } from './obeyed-files.ts';

test('what programs obey by its name is known in any project, and a text never is', () => {
  const routes = (names: string) => names.split(' ');
  const obeyed = [
    'CLAUDE.md docs/agents.md .cursor/rules/a.mdc .mcp.json .github/copilot-instructions.md',
    '.envrc app/.bashrc .zshenv',
    '.vscode/tasks.json shop.code-workspace .vimrc',
    '.husky/pre-commit lefthook.yml .gitmodules .gitattributes .hg/hgrc',
    '.npmrc package.json app/PACKAGE.JSON package.json::$DATA setup.py requirements-dev.txt node_modules/a/index.js Cargo.toml',
    'Makefile makefile. lib/rules.mk vite.config.mts .eslintrc.cjs build.gradle.kts shop.csproj tsconfig.base.json',
    'conftest.py tests/jest.setup.ts',
    '.github/workflows/ci.yml .gitlab-ci.yml Dockerfile docker-compose.dev.yml',
  ];
  expect(obeyed.flatMap(routes).filter((route) => !isObeyedFile(route))).toEqual([]);
  const texts =
    'build/plan.md src/index.ts config.md package.md makefiles/list.csv workspace.md requirementslist.txt .gitignore orders.json github/a.yml';
  expect(routes(texts).filter(isObeyedFile)).toEqual([]);
});
