import { eachField } from '../columns.ts';
import { asObject } from '../json.ts';

const statuses = [
  'development',
  'idle',
  'checking',
  'available',
  'downloading',
  'downloaded',
  'installing',
  'current',
  'error',
] as const;

/** What other PCs are told, too. */
interface ToldUpdateState {
  ok: true;
  status?: (typeof statuses)[number];
  version?: string;
  availableVersion?: string;
  message?: string;
  automaticInstall?: boolean;
}

export interface UpdateState extends ToldUpdateState {
  /** These come with the updater's own events only. */
  percent?: number;
  needsPassword?: boolean;
  /** The app does not restart into it by itself, whatever the settings say. */
  waitsForPress?: true;
  downloadURL?: string;
  /** What failed last. */
  failure?: 'check' | 'download' | 'restart' | 'open';
  /** When the app restarts into the update by itself. */
  restartAt?: number;
}

/** What is valid in the answer of the desktop's updater or of another PC. */
export function readUpdateState(answer: unknown): UpdateState {
  const said = asObject(answer);
  const text = (value: unknown, max: number) => (typeof value === 'string' && value ? value.slice(0, max) : undefined);
  return eachField<ToldUpdateState>({
    ok: true,
    status: statuses.find((status) => status === said.status),
    version: text(said.version, 64),
    availableVersion: text(said.availableVersion, 64),
    message: text(said.message, 300),
    automaticInstall: typeof said.automaticInstall === 'boolean' ? said.automaticInstall : undefined,
  });
}
