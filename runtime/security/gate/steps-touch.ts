import type { GateCapability } from '../../../common/security/security-settings.ts';

interface Touched {
  /** It acts outside the app: it may fill in a secret, whether it says so or not. */
  outside: boolean;
  /** It may remove files, or write over them. */
  files: boolean;
}

/** What steps under each permission may touch, whatever they say of themselves. */
export const stepsTouch: Readonly<Record<GateCapability, Touched>> = {
  commands: { outside: true, files: true },
  web: { outside: true, files: false },
  computer: { outside: true, files: false },
  phone: { outside: true, files: false },
  write: { outside: false, files: true },
  read: { outside: false, files: false },
  message: { outside: false, files: false },
  publish: { outside: false, files: false },
  accounts: { outside: false, files: false },
  setup: { outside: false, files: false },
  team: { outside: false, files: false },
  money: { outside: false, files: false },
  otherPcs: { outside: false, files: false },
  feedback: { outside: false, files: false },
};
