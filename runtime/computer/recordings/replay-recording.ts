import { errorText, OstrelError } from '../../../common/errors.ts';
import type { RecordingLog } from '../../../common/records/secret.ts';
import { secretHandle } from '../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import {
  appendRecordingLog,
  type InputRecording,
  inputRecordingText,
  parseInputRecording,
} from '../../security/secrets/input-recording.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { errorResult, type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { checkReplay, labelsReadable } from './check-replay.ts';
import type { ReplayStroke } from './replay-timeline.ts';
import { hasChanged, type ScreenNow } from './screen-layout.ts';
import { recordingKind } from './store-recording.ts';

/** The phone or window that a recording is entered on. */
export interface ReplayDevice {
  surface: InputRecording['surface'];
  /** As the recording names it. */
  device: string;
  /** As the agent reads it. */
  name: string;
  screen(recording: InputRecording): Promise<ScreenNow>;
  enter(strokes: ReplayStroke[], recording: InputRecording): Promise<void>;
  pause(ms: number): Promise<unknown>;
  /** Brings it to the recorded state, or says why not. */
  prepare?(recording: InputRecording): Promise<string | undefined>;
  /** Asks the person there for one more try. */
  approve?(label: string): Promise<boolean>;
}

const lookEveryMs = 700;
const watchMs = 3000;
const otherSurface = {
  android: 'it was recorded on a phone; use phone.enter_input.',
  windows: 'it was recorded on a PC; use computer.enter_input.',
};

/** Enters a recording once, where the recorded screen shows, and looks whether it worked. */
export async function replayRecording(context: ToolRun, id: string, on: ReplayDevice): Promise<ToolCallResult> {
  const { services, agent, yes } = context;
  const label = services.secrets.find(id)?.row.label ?? '';
  const value = await services.secrets.use(id, yes, on.device, true);
  let recording = parseInputRecording(value);
  const note = (action: RecordingLog['action'], result: string, status = recording.status) => {
    const entry = { at: services.clock.now(), agent: agent.name || agent.id, device: on.device, action, result };
    recording = appendRecordingLog({ ...recording, status }, entry);
  };
  let cipher = services.secrets.find(id)?.row.cipher;
  const keep = async () => {
    // The person may have recorded it anew or deleted it meanwhile.
    if (!cipher || !services.secrets.store.holdsCipher(id, cipher)) return;
    await services.secrets.save({ id, label, kind: recordingKind, value: inputRecordingText(recording) });
    cipher = services.secrets.find(id)?.row.cipher;
  };
  const notEntered = (reason: string) => errorResult(`Not entered: ${reason} Nothing was touched.`);
  const refuse = async (reason: string) => {
    note('refused', reason);
    await keep();
    return notEntered(reason);
  };

  if (recording.surface !== on.surface) return notEntered(otherSurface[recording.surface]);
  if (recording.device !== on.device) {
    return refuse(
      `it was recorded on ${recording.model || recording.device}, and this is ${on.name}. An input recording replays only on the device it was recorded on.`,
    );
  }
  if (recording.status === 'check') {
    const failed = 'the last replay looked like it did not work,';
    if (!on.approve) {
      return refuse(
        `${failed} so the person allows one more try first (Settings › Secrets › this entry), or records it again.`,
      );
    }
    if (!(await on.approve(label))) {
      return refuse(`${failed} and the person did not OK another try on the phone.`);
    }
    note('approved', 'the person allowed one more try');
  }
  const unready = await on.prepare?.(recording);
  if (unready) return notEntered(unready);
  const before = await on.screen(recording);
  const check = checkReplay(recording, before);
  if (!check.ok) return refuse(check.reason);

  // A crash from here on must not lead to another try that nobody allowed.
  const { status } = recording;
  recording = { ...recording, status: 'check' };
  await keep();
  try {
    await on.enter(check.strokes, recording);
  } catch (error) {
    const message = firstChars(errorText(error), 200) || 'the device refused the step';
    const isSure = error instanceof OstrelError && ['conflict', 'bad_request'].includes(error.code);
    const isUntouched = isSure && /nothing was touched/i.test(message);
    note('replay', `stopped: ${message}`, isUntouched ? status : 'check');
    await keep();
    if (isUntouched) return errorResult(`Not entered: ${message}`);
    return errorResult(
      `The replay stopped part-way (${message.replace(/\.$/, '')}). Part of it may have reached the screen, so the next replay waits for the person's OK. I do not try again now.`,
    );
  }

  let changed = false;
  for (let waited = 0; waited < watchMs && !changed; waited += lookEveryMs) {
    await on.pause(lookEveryMs);
    const after = await on.screen(recording).catch(() => undefined);
    changed = after !== undefined && hasChanged(recording, before, after);
  }
  const moved = check.moved ? ' The layout had shifted a little; each point went onto its recorded element.' : '';
  const unlabelled = labelsReadable(recording)
    ? ''
    : ' The pressed keys had no readable labels, so a keypad that shuffles its keys cannot be detected.';
  if (recording.changes && !changed) {
    note('replay', 'entered once; the screen still looks the same – marked check needed', 'check');
    await keep();
    return errorResult(
      `Entered once, but the screen still looks the same as before, so it probably did not work (a wrong or changed input, or this screen ignores automated input).${moved}${unlabelled} I do not try again: the next replay of ${secretHandle(id)} needs the person's OK first. I tell the person in one line.`,
    );
  }
  note('replay', `entered once${changed ? '; the screen changed' : ''}`, 'ready');
  await keep();
  const isBlind = recording.fingerprint.length === 0 && recording.elements.length === 0;
  return textResult(
    [
      `Entered ${secretHandle(id)} once.`,
      changed && recording.changes && ' The screen changed, as it did at record time.',
      moved,
      isBlind && ' The layout was not readable at record time, so only the app and the screen size were checked.',
      unlabelled,
      ' I look at the screen before my next step.',
    ]
      .filter(Boolean)
      .join(''),
  );
}
