import type { WindowRecord } from '../../../../common/desktop/hands.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { appKey } from '../../../../common/security/security-settings.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import type { InputRecording } from '../../../security/secrets/input-recording.ts';

/** The named window, or the one that most looks like the recorded one. */
export function recordedWindow(
  open: readonly WindowRecord[],
  recording: InputRecording,
  wanted?: number,
): WindowRecord {
  const { app, title, screen } = recording;
  const refuse = (code: 'not_found' | 'bad_request', why: string) =>
    new OstrelError(code, `${why} Nothing was touched.`);
  const bringUp = 'I bring up the window the description names, then call again.';
  if (wanted !== undefined) {
    const named = open.find(({ hwnd }) => hwnd === wanted);
    if (!named) throw refuse('not_found', `No window with this id. ${bringUp}`);
    if (!named.app) return named;
    throw refuse(
      'bad_request',
      "That is Tamsel's own window; an input recording is entered in the window it was recorded in.",
    );
  }
  const plain = (text = '') => oneLine(text).toLowerCase();
  const ofApp = open.filter((one) => !one.app && !one.minimized && appKey(one.process) === appKey(app));
  const titled = title ? ofApp.filter((one) => plain(one.title) === plain(title)) : [];
  const candidates = titled.length > 0 ? titled : ofApp;
  const isSized = ({ rect }: WindowRecord) =>
    !!rect && Math.abs(rect[2] - screen.w) <= 2 && Math.abs(rect[3] - screen.h) <= 2;
  const found = candidates.find(({ foreground }) => foreground) ?? candidates.find(isSized) ?? candidates[0];
  if (!found) throw refuse('not_found', `No window of ${app} is open. ${bringUp}`);
  return found;
}
