import { expect, test } from 'vitest';
import { installHint } from './update-texts.ts';

const ready = { status: 'downloaded', availableVersion: '2.0.0', automaticInstall: true } as const;

test.each([
  [ready, /installs it by itself/],
  [{ ...ready, waitsForPress: true as const }, /^Install it on your PC/],
  [{ ...ready, status: 'available' as const, automaticInstall: false }, /^Install it on your PC/],
  [{ ...ready, needsPassword: true }, /asks for the password/],
  [{ status: 'error' as const, automaticInstall: true }, /^undefined$/],
])('a browser promises an install only where the PC does it: %o', (update, hint) => {
  expect(`${installHint(update, true)}`).toMatch(hint);
});
