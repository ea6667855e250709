import { throwUnavailable } from '../../../common/errors.ts';
import type { PhoneState } from '../phone-records.ts';

const marker = 'TamselWindowFocus:';

export const stateLine = `dumpsys -t 2 power; dumpsys -t 2 window policy; echo ${marker}; dumpsys -t 2 window displays`;

/** Android's versions say it in different words. These two are always there, and only their yes tells anything. */
const alwaysThere = /^(?:mDreamingLockscreen|mKeyguardShowingAndNotOccluded)$/;
const keyguardFlags =
  /\b(mDreamingLockscreen|isKeyguardShowing|mShowingLockscreen|mKeyguardShowing|mKeyguardShowingAndNotOccluded)=(true|false)\b/g;
const fingerprintApp = 'com.samsung.android.biometrics.app.setting';

export function readScreenState(output: string): Omit<PhoneState, 'serial'> {
  const text = output.replaceAll('\r', '');
  const at = text.indexOf(`\n${marker}\n`);
  const [policy, focus] = at < 0 ? [text, text] : [text.slice(0, at), text.slice(at)];
  const [, awake] = /mWakefulness=(Awake|Asleep|Dreaming|Dozing)\b/.exec(text) ?? [];
  const [, delegate] = /KeyguardServiceDelegate:?[ \t]*\n[ \t]+showing=(true|false)\b/.exec(policy) ?? [];
  const flags = [...policy.matchAll(keyguardFlags)].flatMap(([, name = '', value]) =>
    value === 'true' || !alwaysThere.test(name) ? [value] : [],
  );
  const shown = [...(delegate ? [delegate] : []), ...flags];
  if (!awake || shown.length === 0) {
    throwUnavailable('This Android version did not report its screen or keyguard state over ADB.');
  }
  const [focused = ''] = /mCurrentFocus=.*/.exec(focus) ?? [];
  const [, pkg] = /\bu\d+ ([\w.]+)\//.exec(focused) ?? [];
  return {
    interactive: awake === 'Awake',
    locked: shown.includes('true'),
    biometric: /BiometricPrompt/i.test(focused) || pkg === fingerprintApp,
    ...(pkg && { front: { pkg } }),
  };
}
