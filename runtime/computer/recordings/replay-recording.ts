import { errorText, OstrelError } from '../../../common/errors.ts';
import { secretHandle } from '../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { InputRecording } from '../../security/secrets/input-recording.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { errorResult, type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { checkReplay } from './check-replay.ts';
import { KeptRecording } from './kept-recording.ts';
import type { ReplayStroke, ScreenNow, StoredRecording } from './recording.ts';
import { screenAfterReplay } from './screen-layout.ts';

/** Where a recording is entered. */
export interface ReplayDevice {
  surface: InputRecording['surface'];
  /** As recordings name it. */
  id: string;
  name: string;
  screen(recording: StoredRecording): Promise<ScreenNow>;
  /** What it throws says "Nothing was touched." only when that is sure. */
  enter(strokes: ReplayStroke[], recording: StoredRecording): Promise<void>;
  pause(ms: number): Promise<void>;
  /** Brings the device to the recorded screen, or says why not. */
  prepare?(recording: StoredRecording): Promise<string | undefined>;
  /** Asks the person on the device for one more try. */
  approve?(label: string): Promise<boolean>;
}

const lookMs = 700;
const looks = 5;
const seemedToFail = 'the last replay looked like it did not work';

/** Enters a recording once, if the device shows the recorded screen. */
export async function replayRecording(
  { services, agent, status }: ToolContext,
  id: string,
  device: ReplayDevice,
): Promise<ToolCallResult> {
  const kept = await KeptRecording.read(services, id, { agent, device: device.name });
  const refuse = async (reason: string, { logged = true } = {}) => {
    if (logged) {
      kept.note('refused', reason);
      await kept.save();
    }
    return errorResult(`Not entered: ${reason} Nothing was touched.`);
  };

  const { recording } = kept;
  if (recording.surface !== device.surface) {
    const [made, tool] =
      recording.surface === 'android' ? ['a phone', 'phone.enter_input'] : ['a PC', 'computer.enter_input'];
    return refuse(`it was recorded on ${made}; use ${tool}.`, { logged: false });
  }
  if (recording.device !== device.id) {
    const made = recording.model || recording.device;
    return refuse(
      `it was recorded on ${made}, and this is ${device.name}. An input recording replays only on the device it was recorded on.`,
    );
  }
  if (recording.status === 'check') {
    if (!device.approve)
      return refuse(
        `${seemedToFail}, so the person allows one more try first (Settings › Secrets › this entry), or records it again.`,
      );
    if (!(await device.approve(kept.label)))
      return refuse(`${seemedToFail}, and the person did not OK another try on the phone.`);
    kept.note('approved', 'the person allowed one more try');
  }
  const unready = await device.prepare?.(recording);
  if (unready) return refuse(unready, { logged: false });
  const before = await device.screen(recording);
  const check = checkReplay(recording, before);
  if (!check.ok) return refuse(check.reason);

  // Should the app end now, nobody would know how far it came: the next try waits for the person.
  await kept.save('check');
  status('entering it');
  try {
    await device.enter(check.strokes, recording);
  } catch (error) {
    const message = firstChars(errorText(error) || 'the device refused the step', 200);
    const untouched =
      error instanceof OstrelError &&
      /^(conflict|bad_request)$/.test(error.code) &&
      /nothing was touched/i.test(message);
    kept.note('replay', `stopped: ${message}`);
    await kept.save(untouched ? 'ready' : 'check');
    return errorResult(
      untouched
        ? `Not entered: ${message}`
        : `The replay stopped part-way (${message}). Part of it may have reached the screen, so the next replay waits for the person's OK. I do not try again now.`,
    );
  }
  const changed = await changesAfter(device, recording, before);

  const moved = check.moved ? ' The layout had shifted a little; each point went onto its recorded element.' : '';
  const labels = check.labelsChecked
    ? ''
    : ' The pressed keys had no readable labels, so a keypad that shuffles its keys cannot be detected.';
  if (recording.changes && !changed) {
    kept.note('replay', 'entered once; the screen still looks the same – marked check needed');
    await kept.save('check');
    return errorResult(
      `Entered once, but the screen still looks the same as before, so it probably did not work (a wrong or changed input, or this screen ignores automated input).${moved}${labels} I do not try again: the next replay of ${secretHandle(id)} needs the person's OK first. I tell the person in one line.`,
    );
  }
  kept.note('replay', changed ? 'entered once; the screen changed' : 'entered once');
  await kept.save('ready');
  const how = changed ? ' The screen changed, as it did at record time.' : '';
  const layout = check.layoutChecked
    ? ''
    : ' The layout was not readable at record time, so only the app and the screen size were checked.';
  return textResult(
    `Entered ${secretHandle(id)} once.${how}${moved}${layout}${labels} I look at the screen before my next step.`,
  );
}

async function changesAfter(device: ReplayDevice, recording: StoredRecording, before: ScreenNow): Promise<boolean> {
  for (let look = 0; look < looks; look++) {
    await device.pause(lookMs);
    const now = await device.screen(recording).catch(() => undefined);
    if (now && screenAfterReplay(recording, before, now) === 'changed') return true;
  }
  return false;
}
