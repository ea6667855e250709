import { expect, test } from 'vitest';
import { dayMs, minuteMs } from '../time/durations.ts';
import { type LineItem, lineItems, type TimeChoice } from './line-items.ts';

const monday = Date.UTC(2026, 2, 2, 9);
const tuesday = (hour: number) => Date.UTC(2026, 2, 3, hour);

test.each<[string, TimeChoice, LineItem[]]>([
  ['Milk\r\n \r\nCall Bo tomorrow at 15:00\r\n', {}, [{ title: 'Milk' }, { title: 'Call Bo', at: tuesday(15) }]],
  ['A tomorrow 15:00\nB 16:00', {}, [{ title: 'A tomorrow 15:00' }, { title: 'B 16:00' }]],
  ['A tomorrow 15:00\nB 16:00', { picked: ' Tomorrow 15:00' }, [{ title: 'A', at: tuesday(15) }, { title: 'B 16:00' }]],
  ['A 15:00\nB 15:00', { picked: '15:00 (2)' }, [{ title: 'A 15:00' }, { title: 'B', at: tuesday(15) - dayMs }]],
  ['Pizza tomorrow at 7', { picked: 'tomorrow at 7 pm' }, [{ title: 'Pizza', at: tuesday(19) }]],
  ['Call tomorrow 15:00', { dropped: ['TOMORROW 15:00'] }, [{ title: 'Call tomorrow 15:00' }]],
  ['Call tomorrow', {}, [{ title: 'Call tomorrow' }]],
  ['Report every Monday at 9:00', {}, [{ title: 'Report every Monday at 9:00' }]],
  ['Report every day at 9:00', {}, [{ title: 'Report every day at 9:00' }]],
  ['Bericht jeden Montag um 9', {}, [{ title: 'Bericht jeden Montag um 9' }]],
  ['Report at 9:00 every day', {}, [{ title: 'Report at 9:00 every day' }]],
  ['Report on Mondays at 9:00', {}, [{ title: 'Report on Mondays at 9:00' }]],
  ['Bericht um 9 Uhr täglich', {}, [{ title: 'Bericht um 9 Uhr täglich' }]],
  ['Bericht alle zwei Wochen Montag um 9', {}, [{ title: 'Bericht alle zwei Wochen Montag um 9' }]],
  ['Join the daily at 15:00', {}, [{ title: 'Join the daily', at: Date.UTC(2026, 2, 2, 15) }]],
  ['Call every client at 15:00', {}, [{ title: 'Call every client', at: Date.UTC(2026, 2, 2, 15) }]],
  ['Elternabend morgen von 19 bis 21 Uhr', {}, [{ title: 'Elternabend', at: tuesday(19), minutes: 120 }]],
  ['Einkaufen morgen: Milch', { to: 'me' }, [{ title: 'Einkaufen: Milch', at: Date.UTC(2026, 2, 3) }]],
  ['Taco Tuesday', { to: 'me' }, [{ title: 'Taco Tuesday', at: Date.UTC(2026, 2, 3) }]],
  ['Plan holiday 12-18 July', { to: 'me' }, [{ title: 'Plan holiday 12-18 July' }]],
  ['Remind me 2 days before the fair on 5 May', { to: 'me' }, [{ title: 'Remind me 2 days before the fair on 5 May' }]],
  ['Zimmer 12.3. buchen', { to: 'me' }, [{ title: 'Zimmer 12.3. buchen' }]],
  ['Call tomorrow', { picked: 'tomorrow' }, [{ title: 'Call', at: tuesday(0) }]],
  ['Catch the 9:15 train', { picked: '9:15' }, [{ title: 'Catch the 9:15 train', at: monday + 15 * minuteMs }]],
  ['Tomorrow call Bo at 15:00', { picked: 'tomorrow … at 15:00' }, [{ title: 'call Bo', at: tuesday(15) }]],
  ['Backup tomorrow 00:00', {}, [{ title: 'Backup', at: tuesday(0), minutes: 30 }]],
  ['tomorrow 15:00', {}, [{ title: 'tomorrow 15:00', at: tuesday(15) }]],
  ['Call tomorrow 15:00', { slotAt: 5 }, [{ title: 'Call', at: 5, minutes: 30 }]],
  [
    'dentist thursday 3pm, remind me an hour before',
    {},
    [
      { title: 'dentist', at: Date.UTC(2026, 2, 5, 15) },
      { title: 'dentist · 15:00', at: Date.UTC(2026, 2, 5, 14) },
    ],
  ],
  [
    'Zahnarzt morgen um 10, einen Tag vorher erinnern\nMilch',
    {},
    [
      { title: 'Zahnarzt', at: tuesday(10) },
      { title: 'Zahnarzt · 3 Mar 10:00', at: tuesday(10) - dayMs },
      { title: 'Milch' },
    ],
  ],
  ['Remind me 30 min before the call at 9:10', {}, [{ title: 'the call', at: monday + 10 * minuteMs }]],
  [
    'Remind me tomorrow at 9 to call Ada before lunch',
    {},
    [{ title: 'Remind me to call Ada before lunch', at: tuesday(9) }],
  ],
  [
    'Remind me to call the dentist tomorrow at 9, and find her number in my mail',
    {},
    [
      { title: 'Remind me to call the dentist', at: tuesday(9) },
      {
        title: 'find her number in my mail',
        notes: 'Remind me to call the dentist tomorrow at 9, and find her number in my mail',
      },
    ],
  ],
  [
    'Morgen um 9 Zahnarzt anrufen und such bitte die Nummer heraus',
    {},
    [
      { title: 'Zahnarzt anrufen', at: tuesday(9) },
      {
        title: 'such bitte die Nummer heraus',
        notes: 'Morgen um 9 Zahnarzt anrufen und such bitte die Nummer heraus',
      },
    ],
  ],
  [
    'Remind me at 15:00 to go home and find my keys',
    {},
    [{ title: 'Remind me to go home and find my keys', at: monday + 360 * minuteMs }],
  ],
  [
    'Remind me at 15:00 to go home, find my keys and lock the door',
    {},
    [{ title: 'Remind me to go home, find my keys and lock the door', at: monday + 360 * minuteMs }],
  ],
  ['Morgen um 9 Umzug, Suche nach Kisten', {}, [{ title: 'Umzug, Suche nach Kisten', at: tuesday(9) }]],
  [
    'Tomorrow at 9 call Ada, pay her and send her the file',
    {},
    [{ title: 'call Ada, pay her and send her the file', at: tuesday(9) }],
  ],
  ['Zug 15:30 und erinnere mich rechtzeitig vorher', {}, [{ title: 'Zug 15:30 und erinnere mich rechtzeitig vorher' }]],
  [
    'Lunch, reminder half an hour before',
    { slotAt: tuesday(12) },
    [
      { title: 'Lunch', at: tuesday(12), minutes: 30 },
      { title: 'Lunch · 12:00', at: tuesday(12) - 30 * minuteMs },
    ],
  ],
])('%j with %j', (text, choice, items) => {
  expect(lineItems(text, monday, 'UTC', choice)).toEqual(items);
});
