import type { ComputerUse } from '../../computer-use.ts';

const care = 'A Yes there gives a program all rights on this PC, so I give it only for what the person asked for.';

/** For an agent, after a look or a click there; nothing elsewhere. */
export function secureDesktopText(computer: ComputerUse, did: 'looked' | 'clicked'): string | undefined {
  if (computer.usesSecureWindowsHelper() || !computer.broker.atSecureDesktop()) return undefined;
  if (did === 'clicked') return `This click went to the Windows secure desktop. ${care}`;
  return `This is the Windows secure desktop (locked screen or UAC prompt). ${care} I reach it through the desktop broker with these same tools; on the sign-in screen "Sign-in options" leads to the password, which I type as its secret:// handle.`;
}
