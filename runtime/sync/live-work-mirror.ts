import type { Services } from '../services.ts';

/** The turns that run on the linked PCs. */
interface LiveWorkMirror {
  deviceOf(runId: string): string | undefined;
  /** Whether that PC confirmed the stop. */
  cancelOn(deviceId: string, runId: string, target?: { agentId: string; chatId: string }): Promise<boolean>;
}

/** Company sync keeps a mirror here while it runs; it is not built yet, so no PC has one. */
export const liveMirrors = new WeakMap<Services, LiveWorkMirror>();
