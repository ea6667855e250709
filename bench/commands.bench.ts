// Made-up shell commands, each a few pieces repeated to the length that an agent may send.

import { protectedPlaces } from '../runtime/tools/places/protected-places.ts';
import { refusalOfCommand } from '../runtime/tools/shell/command-refusal.ts';
import { report } from './measure.ts';

const seed = Number(process.env.BENCH_SEED ?? 1);
const count = 1000;
const maxChars = 32_000;
const pieces = [
  'a',
  ' ',
  ';',
  '\n',
  '|',
  '&',
  '(',
  ')',
  '{',
  '}',
  '"',
  "'",
  '`',
  '\\',
  '$',
  '%',
  '~',
  '/',
  '-',
  '*',
  '=',
  ',',
  '@',

  'a=$a$a;',
  'a=b;',
  '$a',
  `$\{a}`,
  '${',
  '$(',
  '$a=$a;',
  '$a="$a$a"\n',
  '%a%',
  '%HOME%',
  '<<a',
  '<#',
  "@'\n",
  '{a,b}',

  'rm -r ',
  'rm -r a;',
  'cd a;',
  'cd $a;',
  'ls|',
  'find a|',
  'gci -r|',
  'where {',
  'rg a ',
  'grep -r a ',
  'rd /s a ',

  'eval ',
  'eval $a;',
  'sh -c ',
  'pwsh -c ',
  'cmd /c ',
  'for %a in (',
  ') do rd /s %a ',
  'if ',
  'export a=$a$a ',
  '-a ',
];

export function run(): void {
  let state = seed;
  const pick = (below: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
  const home = '/home/ann';
  const env = { HOME: home, a: 'a'.repeat(1000) };
  const facts = { platform: 'linux', home, env, cwd: `${home}/work` } as const;
  const places = protectedPlaces({
    ...facts,
    data: `${home}/Data`,
    accounts: `${home}/Data/a`,
    workspace: facts.cwd,
    temp: '/tmp',
    tmp: '/tmp',
  });
  let slowest = { ms: 0, command: '' };
  for (let n = 0; n < count; n++) {
    const some = () => Array.from({ length: 1 + pick(4) }, () => pieces[pick(pieces.length)]).join('');
    const [start, middle, end] = [some(), some(), some()];
    const command = start + middle.repeat((maxChars - start.length - end.length) / middle.length) + end;
    for (const platform of ['linux', 'win32'] as const) {
      const before = process.cpuUsage().user;
      refusalOfCommand(command, { ...facts, platform }, places);
      const ms = (process.cpuUsage().user - before) / 1000;
      if (ms > slowest.ms) slowest = { ms, command: `${platform}: ${start} ${middle} … ${end}` };
    }
  }
  console.log(`  ${JSON.stringify(slowest.command)}`);
  report(
    'ms',
    { label: `the slowest of ${count} made-up commands to check`, value: slowest.ms },
    { label: 'the aim', value: 100 },
  );
}
