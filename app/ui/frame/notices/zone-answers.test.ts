import { expect, test } from 'vitest';
import { afterLook, asksAbout, type ZoneAnswers } from './zone-answers.ts';

type Step = [pcZone: string, setting: string, answer?: 'no' | 'yes'];
const [berlin, rome, newYork] = ['Europe/Berlin', 'Europe/Rome', 'America/New_York'];

test.each<[string, Step[]]>([
  [
    'a laptop that goes there and back',
    [
      [berlin, berlin],
      [newYork, berlin, 'yes'],
      [newYork, newYork],
      [berlin, newYork, 'yes'],
    ],
  ],
  [
    'a no holds for the next journey',
    [
      [berlin, berlin],
      [newYork, berlin, 'no'],
      [newYork, berlin],
      [berlin, berlin],
      [newYork, berlin],
    ],
  ],
  [
    'a PC that stays while another one changes the setting',
    [
      [berlin, berlin],
      [berlin, newYork],
      [berlin, newYork],
    ],
  ],
  [
    'a PC that has always been elsewhere',
    [
      [newYork, berlin, 'no'],
      [newYork, berlin],
    ],
  ],
  [
    'a zone with the same clocks',
    [
      [berlin, berlin],
      [rome, berlin],
    ],
  ],
])('%s is asked about as often as needed', (_, steps) => {
  let answers: ZoneAnswers = { declined: [] };
  for (const [pcZone, setting, answer] of steps) {
    answers = afterLook(pcZone, setting, answers);
    expect(asksAbout(pcZone, setting, answers), `${pcZone}, ${setting}`).toBe(answer !== undefined);
    if (answer === 'no') answers = { ...answers, declined: [...answers.declined, pcZone] };
    if (answer === 'yes') answers = afterLook(pcZone, pcZone, answers);
  }
});
