import type { WebStepAction } from '../../../common/browser/web-steps.ts';
import { type ElementAction, elementActions } from '../../../common/desktop/hands.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { withSecretNames } from '../../security/secrets/tools/use-secrets.ts';
import { givenText } from '../../tools/given-text.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { errorResult, jsonResult, type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { approveScreenStep } from '../consent/approve-screen-step.ts';
import type { SeenElement } from '../elements/element-refs.ts';
import { actOnElement, type ElementResult, type ElementStep } from './act-on-element.ts';
import { bringForward } from './asked-windows.ts';
import { elementLabel, seenElement } from './element-point.ts';
import { typedHow } from './key-tools.ts';
import { knownWindow, windowName } from './known-windows.ts';
import { screenTool } from './screen-tool.ts';
import { motionField } from './tool-fields.ts';
import { valuesForScreen } from './typed-secrets.ts';

/** What a browser's driver calls them, for the rules that all hands share. Without a name, nothing is pressed or written. */
const steps: Record<ElementAction, WebStepAction | undefined> = {
  invoke: 'click',
  click: 'click',
  double_click: 'double_click',
  right_click: 'right_click',
  toggle: 'check',
  select: 'click',
  // What unfolds at a press may do more than that: a web page calls any button so.
  expand: 'click',
  collapse: 'click',
  set_value: 'fill',
  focus: undefined,
  scroll: undefined,
  scroll_into_view: undefined,
  window_close: undefined,
  window_minimize: undefined,
  window_maximize: undefined,
  window_restore: undefined,
};

/** Where the name says little to people. */
const spoken: Partial<Record<ElementAction | 'focus_window', string>> = { invoke: 'press', set_value: 'fill in' };

const windowActions: Partial<Record<ElementAction | 'focus_window', string>> = {
  focus_window: 'Bring forward',
  window_close: 'Close',
  window_minimize: 'Minimize',
  window_maximize: 'Maximize',
  window_restore: 'Restore',
};

/** The others leave the keyboard where it is. */
const takesKeyboard = new Set<string>(['focus_window', 'focus', 'click', 'double_click', 'right_click']);

export const actTool = screenTool({
  name: 'computer.act',
  description:
    'Acts on a UI element by ref: invoke, set a value, toggle, select, scroll or click. Window actions too; it acts only while the element still matches what I saw, and invoke, toggle, select and set_value need no mouse, so they run while someone else uses it.',
  fields: {
    ref: is.text(20).maybe(),
    window: is.integer().maybe().about('A window id: alone for focus_window and window_*.'),
    name: is.text(200).maybe().about('Finds the element instead of a ref.'),
    automationId: is.text(200).maybe(),
    role: is.text(40).maybe(),
    action: is.oneOf([...elementActions, 'focus_window']),
    value: is
      .lines(10_000, { allowEmpty: true })
      .maybe()
      .about('set_value text; toggle on/off; for select, the choice of a drop-down; scroll direction.'),
    expect: is
      .record({
        value: is.lines(undefined, { allowEmpty: true }).maybe(),
        toggle: is.oneOf(['on', 'off']).maybe(),
        expanded: is.boolean.maybe(),
        selected: is.boolean.maybe(),
        gone: is.boolean.maybe(),
      })
      .maybe()
      .about(
        'What holds of the element afterwards when it worked; checked. A window that should open: waitFor.window.',
      ),
    motion: motionField,
  },
  does: 'sends',
  shows: 'inside',
  waitFor: 'screen',
  windows: ({ ref, window }, context) => [(ref && seenElement(context, ref)?.hwnd) || window],
  summary({ action, ref, name, window, value = '' }, context) {
    const ofWindow = windowActions[action];
    if (ofWindow) return `${ofWindow} ${windowLabel(context, (ref && seenElement(context, ref)?.hwnd) || window)}`;
    const found = name ? `"${name}"` : 'element';
    const what = `${spoken[action] ?? action.replaceAll('_', ' ')} ${ref ? elementLabel(context, ref) : found}`;
    return withSecretNames(context, what, [value], typedHow);
  },
  given: ({ value }) => (value ? givenText({ value }) : ''),
  findsPlace: ({ action }) => takesKeyboard.has(action),
  async run({ action, ...step }, context) {
    if (action === 'focus_window') return focusWindow(context, step.window);
    context.status(
      `${action.replaceAll('_', ' ')} ${step.ref ? elementLabel(context, step.ref) : (step.name ?? '')}`.trim(),
    );
    return setOrPress(context, { ...step, action });
  },
});

/** Another PC's windows are not known here. */
function windowLabel({ services, deviceId }: ToolContext, hwnd = 0): string {
  const window = deviceId ? undefined : knownWindow(services, hwnd);
  return window ? windowName(window) : `window ${hwnd}`;
}

async function focusWindow(context: ToolContext, window: number | undefined): Promise<ToolCallResult> {
  if (window === undefined) throwBadRequest('focus_window needs window (an id from computer.windows).');
  context.status('bringing a window to the front');
  const { focused, shared } = await bringForward(context, window);
  const note = focused ? undefined : 'It did not come to the front; the person may need to click it.';
  // The steps behind it in a batch would meet another window than the one they were allowed for.
  return { ...jsonResult({ focused, note, shared }), isError: !focused };
}

async function setOrPress(context: ToolRun, step: ElementStep): Promise<ToolCallResult> {
  const approve = async ({ rid, hwnd: window, name, role }: SeenElement) => {
    const chooses = step.action === 'select' && role === 'combobox';
    const action = chooses ? 'select' : steps[step.action];
    const given = chooses || action === 'fill' ? { value: step.value } : {};
    if (action) await approveScreenStep(context, { action, ...given, element: { rid, window, name, role } });
  };
  const isFilled = step.action === 'set_value' && step.value;
  const secrets = isFilled ? await valuesForScreen(context, step.value ?? '', step) : undefined;
  const value = secrets ? secrets.fill(step.value ?? '') : step.value;
  const result = await actOnElement(context, { ...step, value }, approve);
  const text = resultLines(result).join('\n');
  const answer = result.verified === false ? errorResult : textResult;
  return secrets?.count ? answer(secrets.mask(text)) : { ...answer(text), structured: result };
}

function closedLine(exists: boolean | undefined): string {
  if (exists === undefined) return 'Whether it has closed, this PC does not tell.';
  return exists ? 'The window is still open: it may ask something first.' : 'The window is closed now.';
}

function resultLines(result: ElementResult): string[] {
  const { action, target, note, shared, exists, after, foreground, verified, checks = [] } = result;
  const checked = verified ? 'Verification: passed' : 'Verification: FAILED';
  return [
    `${action} → ${target}: done.`,
    note,
    shared,
    action.startsWith('window_')
      ? action === 'window_close' && closedLine(exists)
      : exists === false
        ? 'The element is gone now.'
        : `Now: ${after?.replace(/^- /, '') ?? '(state unreadable)'}`,
    foreground && `Window in front: "${foreground}"`,
    verified === undefined
      ? 'Not verified – I check the result (computer.ui_tree) before the next step.'
      : [checked, ...checks].join('\n'),
  ].filter((line): line is string => Boolean(line));
}
