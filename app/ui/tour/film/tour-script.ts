import { settleMs } from './pointer-motion.ts';
import type { TourScript } from './script-writer.ts';
import { ScriptWriter } from './script-writer.ts';
import { centreOf, type TourLayout } from './tour-layout.ts';

export const spokenWords = 'The calendar stays empty after I connect Google.'.split(' ');
export const wordMs = 190;

export function buildTourScript(layout: TourLayout, withBubble: boolean): TourScript {
  const film = new ScriptWriter(layout.start);
  for (const chapter of [freeze, paint, talk, send]) chapter(film, layout);
  if (withBubble) pullBubble(film, layout);
  film.set('end', true);
  film.caption('', 2600);
  return { ...film.script, duration: Math.round(film.now) };
}

function freeze(film: ScriptWriter, { variant, cell, tip }: TourLayout): void {
  const onPhone = variant === 'phone';
  film.chapter('Press to freeze');
  film.wait(500);
  film.caption(onPhone ? 'Feedback is the megaphone, top right.' : 'Feedback sits top right, in every view.', 700);
  film.move(centreOf(cell), 11, { size: cell.w });
  if (tip) film.set('tip', true, 300);
  film.wait(tip ? 1700 : 400);
  film.click(12, () => film.set('tip', false));
  film.set('frozen', true, 60);
  film.caption(
    onPhone ? 'One tap freezes the screen – a snapshot.' : 'One click freezes the window – a snapshot.',
    2600,
  );
}

function paint(film: ScriptWriter, { paint: [first = film.pointer, ...further] }: TourLayout): void {
  const stroke = film.script.paint;
  film.chapter('Paint');
  film.caption('Paint right on it – over anything private.');
  film.move(first, 43, { size: 20 });
  film.wait(300);
  film.press(() => {
    stroke.steps.push({ at: film.now, ...first });
    for (const [k, point] of further.entries())
      stroke.steps.push(...film.move(point, 51 + k, { pace: 1.7, drag: true }));
    film.wait(120);
  });
  stroke.end = film.now;
  film.wait(700);
  film.caption('Only the painted picture is sent.', 1800);
}

function talk(film: ScriptWriter, { mic }: TourLayout): void {
  film.chapter('Talk or type');
  film.caption('Type below – or hold the mic and talk.');
  film.move(centreOf(mic), 21, { size: mic.w });
  film.wait(settleMs(22) + 200);
  film.press(() => {
    film.ripple();
    film.set('listen', true, 90);
    film.wait(1300);
    film.caption('Listening… let go when you are done.', 2000);
  });
  film.set('listen', false);
  film.set('busy', true);
  film.wait(600);
  film.set('busy', false);
  film.script.reveal = film.now;
  film.caption('Your words land in the field.', spokenWords.length * wordMs + 1400);
}

function send(film: ScriptWriter, layout: TourLayout): void {
  film.chapter('Send');
  film.caption('Then send – that’s all.');
  film.move(centreOf(layout.send), 71);
  film.click(72);
  film.set('frozen', false);
  film.set('sent', true, 120);
  film.caption('The status line says it is sent.', 3200);
}

function pullBubble(film: ScriptWriter, { variant, handle, header, drop }: TourLayout): void {
  const home = centreOf(handle);
  film.chapter('Bubble');
  film.set('handle', true);
  film.caption('Your bubble waits top left, beside the title.', 1500);
  film.move(home, 81, { size: handle.w, pace: 1.3 * 1.6 });
  film.wait(settleMs(82) + 120);
  film.press(() => {
    film.move({ x: home.x + 4, y: header + 18 }, 83, { size: 20, drag: true });
    const at = film.now;
    film.set('out', true);
    film.caption(
      variant === 'phone'
        ? 'Pull it out – it follows your finger.'
        : 'Drag it out with your mouse, or click to bring it back.',
    );
    film.move(drop, 84, { size: 40, drag: true });
    film.wait(160);
    film.script.pull = { at, end: film.now, dropped: drop };
  });
  film.caption('Drop it anywhere. It stays over every app.', 2800);
}
