import { keepDefaultChats } from '../../org/chats/direct/default-chats.ts';
import type { Services } from '../services.ts';
import type { LeftOpen } from './reconcile.ts';

interface OpenOptions {
  version: string;
  fakeEngine: boolean;
  leftOpen: LeftOpen;
  onStop(stop: () => void): void;
}

/** What a start owes the company before anybody can call: its first agent, its chats, and word of what happened. */
export function openCompany(s: Services, { onStop }: OpenOptions): void {
  if (s.host.app.start !== 'join') s.org.ensureSeed();
  onStop(keepDefaultChats(s));
  onStop(s.chats.dispose);
  onStop(() => s.delivery.dispose());
}
