import { signal } from '@preact/signals';
import type { SignInKind } from '../../../../common/connectors/calendar-kinds.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canOpenOnPc, openOnPc } from '../../pane/websites/open-on-pc.ts';

export const connectMethods = {
  google: 'calendar.connectGoogle',
  microsoft: 'calendar.connectMicrosoft',
} as const satisfies Record<SignInKind, string>;

const connectFailures: Record<SignInKind, string> = {
  google: 'Could not connect Google Calendar',
  microsoft: 'Could not connect Outlook / Microsoft 365',
};

/** The sign-in page that was opened last, for a person whose browser did not show it. */
export const signInPages = signal<Partial<Record<SignInKind, string>>>({});

/** The runtime opens the sign-in in the PC's browser. */
export async function connectCalendar(kind: SignInKind): Promise<void> {
  const answer = await runOrNotify(() => rpc.call(connectMethods[kind]), connectFailures[kind]);
  if (!answer) return;
  signInPages.value = { ...signInPages.peek(), [kind]: answer.authUrl };
  if (canOpenOnPc()) await openOnPc(answer.authUrl);
}
