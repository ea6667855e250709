import type { ListChange } from '../changed-list.ts';
import type { ConnectionEntry } from '../models/connection-entry.ts';
import type { ModelUse } from '../models/model-uses.ts';
import type { NoticeChoices } from '../notice-kinds.ts';
import type { SecuritySettings } from '../security/security-settings.ts';
import type { TimeWindow } from '../time/time-window.ts';
import type {
  AiLanguage,
  BindMode,
  CostMode,
  FloorMode,
  OnboardingStep,
  PeerMode,
  RealtimeUse,
  RingMode,
  RingNight,
  Theme,
  VoiceEngineChoice,
} from './choices.ts';

/** A company's settings. The optional sections hold only what differs from their defaults. */
export interface Settings {
  profile: { name: string; company: string; avatarFileId?: string; language: string; timezone: string; notes?: string };
  preferences: Preferences;
  notifications: NoticeChoices & {
    sound: boolean;
    computerUse: boolean;
    /** In the person's zone. */
    quietHours?: TimeWindow;
  };
  day: DaySettings;
  ai?: Partial<AiSettings>;
  routing: Record<ModelUse, string> & { costMode: CostMode; allowPaidFallback: boolean };
  providers?: Record<string, ConnectionEntry>;
  voice: VoiceSettings;
  calls?: CallSettings;
  /** Read it through `securitySettings`, which fills in the defaults of its mode. */
  security?: Partial<SecuritySettings>;
  pwa: { enabled: boolean; bind: BindMode };
  devices: DeviceSettings;
  pointer?: { pace?: number };
  calendar?: { googleClientId?: string; googleSecretId?: string; microsoftClientId?: string; googleBlocks?: string[] };
  apps?: { resultProjection: boolean };
  library?: { publish: boolean };
  lifecycle?: { retention?: Partial<RetentionDays> };
  feedback: { includeDiagnostics: boolean };
  usage?: { count: boolean };
  onboarding: { completed: boolean; step: OnboardingStep };
}

// Readers and pages need these defaults without the registry, which takes them from here.

export interface Preferences {
  theme: Theme;
  sidebarOpen: boolean;
  sidebarWidth: number;
  workspaceOpen: boolean;
  workspaceWidth: number;
  enterSends: boolean;
  openAtLogin: boolean;
  autoDownloadUpdates: boolean;
  keepPcAwake: boolean;
  memoryAwareTurns: boolean;
  navOrder?: string[];
  declinedLogins?: string[];
}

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

export const sidebarWidthRange = { min: 200, max: 420 };
export const workspaceWidthRange = { min: 280, max: 800 };

export interface DaySettings {
  workStart: string;
  workEnd: string;
  bufferMin: number;
  planAt: string;
  aiHelps: boolean;
}

export const defaultDay: Readonly<DaySettings> = {
  workStart: '08:00',
  workEnd: '20:00',
  bufferMin: 10,
  planAt: '06:00',
  aiHelps: true,
};

export interface AiSettings {
  language: AiLanguage;
  partsAtOnce: number;
}

export const defaultAi: Readonly<AiSettings> = { language: 'same', partsAtOnce: 8 };
export const partsAtOnceRange = { min: 1, max: 100 };

/** After how many whole days something is deleted; 0 keeps it for ever. */
export interface RetentionDays {
  traceDays: number;
  historyDays: number;
}

export const defaultRetention: Readonly<RetentionDays> = { traceDays: 0, historyDays: 0 };

interface VoiceSettings {
  ttsVoice?: string;
  realtime: RealtimeUse;
  talker?: boolean;
  engine: VoiceEngineChoice;
  localStt?: string;
  localTts?: string;
  localTtsSteps?: 3 | 6;
  vocabulary: string[];
}

interface CallSettings {
  devices?: Record<string, RingMode>;
  ringNight?: RingNight;
  stopWords?: string[];
  resumeWords?: string[];
  audioPort?: boolean;
  audioPortNumber?: number;
  floor?: { mode?: FloorMode };
}

interface DeviceSettings {
  peer: PeerMode;
  peerPort: number;
  findable?: boolean;
  rtc?: boolean;
  wakeHelper?: boolean;
  relay?: string;
  stun?: string[];
}

export type SettingsSection = keyof Settings;

/** The names of an object's fields; none of a list, and of an object whose entries have names of the person's. */
export type FieldsOf<Value> = Value extends readonly unknown[]
  ? never
  : Value extends object
    ? string extends keyof Value
      ? never
      : keyof Value & string
    : never;

type Patch<Value> = Value extends unknown[]
  ? Value | ListChange
  : Value extends object
    ? { [Key in keyof Value]?: Patch<Value[Key]> | null }
    : Value;

/**
 * A change: objects merge key by key, a list is replaced unless it says what it gains and loses, and null puts a key back to its
 * default.
 */
export type SettingsPatch = { [Section in SettingsSection]?: Patch<Settings[Section]> };
