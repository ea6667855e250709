// The defaults that readers and pages need without the registry, which takes them from here.
import type { AiSettings, DaySettings, Preferences } from './settings.ts';

export const defaultPreferences: Readonly<Preferences> = {
  theme: 'system',
  sidebarOpen: true,
  sidebarWidth: 288,
  workspaceOpen: false,
  workspaceWidth: 360,
  enterSends: true,
  openAtLogin: false,
  autoDownloadUpdates: false,
  keepPcAwake: true,
  memoryAwareTurns: true,
};

export const defaultDay: Readonly<DaySettings> = {
  workStart: '08:00',
  workEnd: '20:00',
  bufferMin: 10,
  planAt: '06:00',
  aiHelps: true,
};

export const defaultAi: Readonly<AiSettings> = { language: 'same', partsAtOnce: 8 };

export const sidebarWidthRange = { min: 200, max: 420 };
export const workspaceWidthRange = { min: 280, max: 800 };
export const partsAtOnceRange = { min: 1, max: 100 };
