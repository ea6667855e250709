import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { isQuietKey } from '../adb/adb-keys.ts';
import { approvePhoneStep } from '../consent/approve-phone-step.ts';
import { namePlace } from '../consent/name-place.ts';
import type { PhonePoint } from '../phone-records.ts';
import { stepOptions } from '../step-options.ts';
import { askAboutStored, valuesToType } from './stored-values.ts';
import { notVerified, ofPhone, phoneEffect, serialField, storedValueNote } from './tool-parts.ts';

/** A finger that moves less, in pixels, may press what lies below it. */
const longestTap = 100;

const acting = { ...ofPhone, waitFor: 'phone', lookUp: namePlace } as const;
/** What a browser's driver calls them. The others only move or leave. */
const pressingKeys: Record<string, string> = {
  enter: 'Enter',
  dpad_center: 'Enter',
  center: 'Enter',
  space: 'Space',
  left: 'ArrowLeft',
  right: 'ArrowRight',
  up: 'ArrowUp',
  down: 'ArrowDown',
  move_home: 'Home',
  move_end: 'End',
  dpad_left: 'ArrowLeft',
  dpad_right: 'ArrowRight',
  dpad_up: 'ArrowUp',
  dpad_down: 'ArrowDown',
};

export const tapPhoneTool = defineTool({
  name: 'phone.tap',
  description: "Taps at phone pixel coordinates, an element's @x,y from phone.ui_tree.",
  fields: {
    x: is.number(),
    y: is.number(),
    serial: serialField,
    bubble: is.boolean
      .maybe()
      .about(
        'true: Tamsel’s to-do button or its panel takes the tap; without it the tap passes through to the app. The AI’s own bubble never takes one.',
      ),
  },
  ...acting,
  does: 'sends',
  shows: 'inside',
  describe: ({ x, y }, context) => phoneEffect(`Tap the phone at ${x},${y}`, context),
  async run({ x, y, serial: wanted, bubble }, context) {
    context.status('tapping on the phone');
    const serial = await context.services.phoneUse.meant(wanted);
    const at = { x: Math.round(x), y: Math.round(y) };
    await approvePhoneStep(context, { action: 'click', serial, at, bubble });
    await context.services.phoneUse.tap(serial, at, stepOptions(context, bubble));
    return `Tapped ${at.x},${at.y}. ${notVerified}`;
  },
});

export const swipePhoneTool = defineTool({
  name: 'phone.swipe',
  description:
    'Swipes on the phone from one point to another, e.g. upwards to scroll; with via one unlifted finger passes more points (a lock pattern).',
  fields: {
    x1: is.number(),
    y1: is.number(),
    x2: is.number(),
    y2: is.number(),
    via: is
      .list(is.record({ x: is.number(), y: is.number() }), 16)
      .maybe()
      .about(
        'Points between start and end, in order, straight from one to the next (Tamsel app 0.3.21+; an older app swipes straight from start to end).',
      ),
    durationMs: is.integer(50, 10_000).maybe().about('300–500 ms scrolls a list.'),
    serial: serialField,
  },
  ...acting,
  does: 'sends',
  shows: 'inside',
  describe: ({ x1, y1, x2, y2 }, context) => phoneEffect(`Swipe on the phone from ${x1},${y1} to ${x2},${y2}`, context),
  async run({ x1, y1, x2, y2, via, durationMs, serial: wanted }, context) {
    const serial = await context.services.phoneUse.meant(wanted);
    const [from, to] = [
      { x: x1, y: y1 },
      { x: x2, y: y2 },
    ];
    const goes = (far: (point: PhonePoint) => number) => [...(via ?? []), to].some((point) => far(point) > longestTap);
    const isAside = goes(({ x }) => Math.abs(x - x1));
    const scrolls = isAside ? 'aside' : goes(({ x, y }) => Math.hypot(x - x1, y - y1)) ? 'up or down' : undefined;
    await approvePhoneStep(context, { action: scrolls ? 'drag' : 'click', serial, at: from, scrolls });
    await context.services.phoneUse.swipe(serial, { from, to, via, durationMs }, stepOptions(context));
    return `Swiped. ${notVerified}`;
  },
});

export const pressPhoneKeyTool = defineTool({
  name: 'phone.key',
  description:
    'Presses a phone key such as back, home or notifications, which shows what just arrived. On the phone with the Tamsel app the keys are wakeup (turns a dark screen on, the lock stays; app 0.3.21+), back, home, recents, notifications (the shade with fresh messages and codes, which phone.ui_tree then reads), quick_settings and enter.',
  fields: {
    key: is
      .text(40)
      .schema({ minLength: 1 })
      .about(
        'Tamsel app: wakeup, back, home, recents, notifications, quick_settings, enter. Over ADB: back, home, recents, enter, delete, tab, escape, arrows, page_up/page_down or wakeup.',
      ),
    serial: serialField,
  },
  ...acting,
  does: 'sends',
  shows: 'inside',
  describe: ({ key }, context) => phoneEffect(`Press ${key} on the phone`, context, isQuietKey(key)),
  async run({ key, serial: wanted }, context) {
    const serial = await context.services.phoneUse.meant(wanted);
    const pressed = pressingKeys[key.trim().toLowerCase().replace('keycode_', '')];
    if (pressed) await approvePhoneStep(context, { action: 'press', key: pressed, serial });
    return `Pressed ${await context.services.phoneUse.key(serial, key, stepOptions(context))}. ${notVerified}`;
  },
});

export const typeOnPhoneTool = defineTool({
  name: 'phone.type',
  description: 'Types text into the focused field on the phone. Over ADB only ASCII, through the Tamsel app any text.',
  fields: {
    text: is.lines(2000).schema({ minLength: 1 }).about('Newlines press Enter.'),
    serial: serialField,
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  waitFor: 'phone',
  lookUp: askAboutStored,
  describe: ({ text }, context) => phoneEffect(`Type ${text.length} characters on the phone`, context),
  async run({ text, serial: wanted }, context) {
    context.status('typing on the phone');
    const serial = await context.services.phoneUse.meant(wanted);
    await approvePhoneStep(context, { action: 'type', value: text, serial });
    const secrets = await valuesToType(context, text, serial);
    const reads = await context.services.phoneUse.type(serial, secrets.fill(text), stepOptions(context));
    const typed = `Typed ${text.length} characters.`;
    const stored = secrets.count > 0 ? ` ${storedValueNote}` : '';
    return reads === undefined
      ? `${typed}${stored} ${notVerified}`
      : `${secrets.mask(`${typed} The field now reads: "${reads}".`)}${stored}`;
  },
});
