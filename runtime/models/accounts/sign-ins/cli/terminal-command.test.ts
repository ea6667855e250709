import { expect, test } from 'vitest';
import { standInPrograms } from '../../../../../tests/support/stand-in-programs.ts';
import { terminalCommand } from './terminal-command.ts';

const job = {
  command: 'kimi',
  args: ['a b\\', 'c\\', 'd\\"e', ''],
  variables: { H: "/sam's" },
  title: 'T',
  cwd: '/w x',
};

test('each system gets the arguments in its own quoting', () => {
  expect(terminalCommand(job, {}, 'win32').variables.OSTREL_TERMINAL_ARGS).toBe(String.raw`"a b\\" c\ "d\\\"e" ""`);
  expect(terminalCommand({ ...job, args: ['$(x)'] }, {}, 'darwin').args.at(-1)).toBe(
    String.raw`cd '/w x' && 'env' 'H=/sam'\''s' 'kimi' '$(x)'`,
  );
  const PATH = standInPrograms({ xterm: '', konsole: '' });
  expect(terminalCommand(job, { PATH }, 'linux').args.slice(0, 3)).toEqual(['-e', 'sh', '-c']);
});
