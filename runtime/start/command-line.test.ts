import { expect, test } from 'vitest';
import { readCommandLine } from './command-line.ts';

test.for([
  '--data',
  // `npm start -- --data`, which adds the usual folder after what was typed.
  '--data --data /company',
  '--data /company --port',
  '--data /company --port soon',
  '--data /company --peer everybody',
  '--data /company --prot 4000',
  '--data /company --help',
  '--data /company 4000',
])('an argument without a sound value, or that is none, calls for the usage text: %s', (line) => {
  expect(readCommandLine(line.split(' '), {}, '/install')).toBeUndefined();
});

test('the first of two values wins', () => {
  const given = readCommandLine('--data /mine --port 0 --data /usual'.split(' '), {}, '/install');
  expect(given).toMatchObject({ dataDir: '/mine', port: 0 });
});
