import { expect, test } from 'vitest';
import { builtInResumeWords, builtInStopWords } from '../../../../common/calls/call-constants.ts';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../../tests/support/manual-timers.ts';
import { VoiceCommands } from './voice-commands.ts';

function listen() {
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const hits: string[] = [];
  const words = { stop: builtInStopWords, resume: builtInResumeWords };
  const onHit = (hit: string) => hits.push(hit);
  return { timers, hits, words, commands: new VoiceCommands({ clock, timers, words: () => words, onHit }) };
}

test.each([
  ['stop', 'stop'],
  ['okay stop now', 'stop'],
  ['nein, hör auf', 'stop'],
  ['Hör bitte endlich auf!', 'stop'],
  ['wait', 'stop'],
  ['hold on', 'stop'],
  ['stop, when you are done', 'stop'],
  ['That is wrong. Don’t do that.', 'stop'],
  ['Nein, halt', 'stop'],
  ['weiter', 'resume'],
  ['stop the music', undefined],
  ['wait for me', undefined],
  ['if it gets loud, stop', undefined],
  ['hold on, let me think', undefined],
  ['mach weiter bitte', undefined],
  ['When does the bus stop?', undefined],
  ['', undefined],
])('the sentence "%s" is the command %s', (sentence, command) => {
  const { commands, hits } = listen();
  commands.final(sentence);
  expect(hits).toEqual(command ? [command] : []);
});

test('a stop word that the person chose during the call counts in it', () => {
  const { commands, hits, words } = listen();
  words.stop = ['basta'];
  commands.final('Basta!');
  expect(hits).toEqual(['stop']);
});

test('a stop counts while the person still speaks, and once', async () => {
  const { commands, hits, timers } = listen();
  commands.partial('stop');
  await timers.pass(200);
  commands.partial('stop the');
  await timers.pass(1000);
  commands.final('stop the music');
  expect(hits).toEqual([]);

  commands.partial('stop');
  expect(hits, 'said again within three seconds').toEqual(['stop']);
  commands.final('stop it');
  expect(hits).toEqual(['stop']);

  await timers.pass(5000);
  commands.partial('stop it');
  await timers.pass(250);
  commands.final('stop it');
  commands.partial('weiter');
  expect(hits).toEqual(['stop', 'stop']);
});
