import type { WebStepAction } from '../../common/browser/web-steps.ts';
import { secretIdOf } from '../../common/secrets/secret-handles.ts';

// How a step reaches a page: by a click, by keys, or by what it puts into a field.

type PressKind = 'enter' | 'space' | 'elsewhere' | 'shortcut' | 'letter' | 'arrow';

const modifiers = /^(control|ctrl|meta|cmd|command|controlormeta|win|super|alt|altgraph|shift)(left|right)?$/;
const commanding = /^(control|ctrl|meta|cmd|command|controlormeta|win|super|alt)(left|right)?$/;
/** They move, delete or leave. */
const quietKeys = /^(tab|escape|esc|backspace|delete|insert|capslock|numlock)$/;
/** They move too, and choose in a drop-down. */
const arrowKeys = /^(home|end|pageup|pagedown|(arrow)?(up|down|left|right))$/;
/** With Control: select, copy, paste, cut, undo, redo, find, and how a text looks. */
const editingKeys = /^(key)?[acvxzyfbiu]$/;

/**
 * What a key may set off; nothing for one that only edits or moves. The driver presses the keys of a combination in turn,
 * and holds each down for the next: after "Tab" in "Tab+Enter", something else has the keyboard.
 */
export function pressKind(key: string): PressKind | undefined {
  const keys = key.toLowerCase().replace(/\s/g, '').split('+');
  const last = keys.findLastIndex((one) => /^(enter|numpadenter|return|space)$/.test(one));
  if (last < 0) return otherKind(keys);
  const held = keys.slice(0, last);
  if (!held.every((one) => modifiers.test(one))) return 'elsewhere';
  return keys[last] === 'space' ? 'space' : 'enter';
}

/** Whether it puts in a text that the agent wrote, or may have copied before. A stored secret is none. */
export function entersText({
  action,
  key = '',
  value,
}: {
  action: WebStepAction;
  key?: string;
  value?: string;
}): boolean {
  if (action === 'press') return pressKind(key) === 'letter' || isPaste(key);
  return (action === 'fill' || action === 'type') && Boolean(value) && !secretIdOf(value);
}

/** Whether a key puts in what was copied last, which may be the person's: "Control+v+a" does so on its way. */
export function isPaste(key: string): boolean {
  const keys = key.toLowerCase().replace(/\s/g, '').split('+');
  return keys.some((pressed, at) => {
    const holds = (held: RegExp) => keys.slice(0, at).some((one) => held.test(one));
    return (/^(key)?v$/.test(pressed) && holds(commanding)) || (/^ins(ert)?$/.test(pressed) && holds(/^shift/));
  });
}

function otherKind(keys: string[]): PressKind | undefined {
  const pressed = keys.filter((one) => !modifiers.test(one) && !quietKeys.test(one) && !arrowKeys.test(one));
  if (pressed.length === 0) return keys.some((one) => arrowKeys.test(one)) ? 'arrow' : undefined;
  const commands = keys.filter((one) => commanding.test(one));
  if (commands.length === 0) return pressed.some((one) => /^f\d+$/.test(one)) ? 'shortcut' : 'letter';
  const edits = !commands.some((one) => one.startsWith('alt')) && pressed.every((one) => editingKeys.test(one));
  return edits ? undefined : 'shortcut';
}
