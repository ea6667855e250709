import { is } from '../../../common/fields/is.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { replayRecording } from '../../computer/recordings/replay-recording.ts';
import { recordingField, recordingIdOf, storeRecording } from '../../computer/recordings/store-recording.ts';
import { withSecretNames } from '../../security/secrets/tools/use-secrets.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { errorResult } from '../../tools/tool-result.ts';
import { approvePhoneStep } from '../consent/approve-phone-step.ts';
import { blockingNote } from '../phone-records.ts';
import { stepOptions } from '../step-options.ts';
import { ofPhone, phoneEffect, serialField } from '../tools/tool-parts.ts';
import { phoneToReplayOn } from './phone-to-replay-on.ts';
import { whyNotRecorded } from './why-not-recorded.ts';

export const recordPhoneInputTool = defineTool({
  name: 'phone.record_input',
  description:
    "Records the person's own private taps or swipes on the phone (a lock pattern, a PIN keypad, a drawing) as a secret I never see. A small red bar shows; the person gets the screen in front of them (an unlock code: phone locked first), taps Start (90 s), enters it, taps Stop (fresh 90 s; ↺ redoes, not on the lock screen; ✕ discards). Only Start to Stop is recorded. I get the secret:// handle and a description; phone.enter_input replays it, waking and swiping up itself. Text secrets: secrets.save.",
  fields: {
    name: is.text(120).schema({ minLength: 2 }).about('Catalog name, e.g. "S9 unlock pattern".'),
    description: is
      .text(1500, { multiline: true })
      .schema({ minLength: 10 })
      .about(
        'The app or screen and its layout in words, so a later replay finds the same screen ("Lock screen of the S9, 3×3 pattern dots in the lower half"). Never the input itself.',
      ),
    serial: serialField,
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  requires: 'device',
  describe: ({ name }, context) =>
    phoneEffect(`Record a private input on the phone as "${firstChars(name, 60)}"`, context),
  async run({ serial: wanted, ...named }, context) {
    const { services, signal, status } = context;
    status('recording on the phone – the person does it now');
    try {
      const { serial: device, ...raw } = await services.phoneUse.record(wanted, stepOptions(context));
      const model = (await services.phoneUse.devices()).find(({ serial }) => serial === device)?.model;
      const on = { surface: 'android', device, model, deviceName: model ?? device } as const;
      return await storeRecording(context, raw, on, named);
    } catch (error) {
      const why = whyNotRecorded(error, signal.aborted);
      if (!why) throw error;
      return errorResult(why);
    }
  },
});

export const enterPhoneInputTool = defineTool({
  name: 'phone.enter_input',
  description:
    "Enters a stored input recording (phone.record_input) on the phone by its secret:// handle, once. It first checks that the phone shows the recorded screen – size, app, the buttons' places and labels – and touches nothing if they differ (moved layout, shuffled keypad). After a try that seemed to fail the next one needs the person's ✓ in the bubble.",
  fields: { secret: recordingField, serial: serialField },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  requires: 'device',
  waitsOn: 'phone',
  describe: ({ secret }, context) => {
    const summary = 'Enter a stored input recording on the phone';
    return phoneEffect(withSecretNames(context, summary, [secret], 'entered on the phone, never shown'), context);
  },
  async run({ secret, serial }, context) {
    const id = recordingIdOf(context, secret);
    context.status('checking the phone screen');
    const state = await context.services.phoneUse.state(serial, stepOptions(context));
    // What stands on a lock screen is nobody's order.
    if (!blockingNote(state)) {
      await approvePhoneStep(context, { action: 'click', serial, at: { x: 1, y: 1 }, confirms: true });
    }
    return replayRecording(context, id, await phoneToReplayOn(context, serial));
  },
});
