import { mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import type { Environment } from '../../runtime/outside/addresses.ts';
import { type Outside, outsideOf } from '../../runtime/outside/outside.ts';

/** An environment built from nothing, so that the runtime finds no program, login or key of this machine's user. */
export function emptyEnvironment(home: string, env: Environment = {}): Environment {
  mkdirSync(home, { recursive: true });
  // Both would ask a scripted model for answers that the test has queued for its own turns.
  const unasked = { TAMSEL_FACE_TASKS: 'off', TAMSEL_COMPANION: 'off' };
  // The phones of this machine are nobody's to touch.
  const unseen = { OSTREL_ADB: 'none' };
  return { HOME: home, PATH: '/usr/bin:/bin', TMPDIR: tmpdir(), OSTREL_TEST_DATA: '1', ...unasked, ...unseen, ...env };
}

export function emptyMachine(home: string, env?: Environment): Outside {
  return outsideOf(emptyEnvironment(home, env), home);
}
