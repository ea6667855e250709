import { is } from '../fields/is.ts';
import type { IdMove } from '../numbers/id-moves.ts';
import type { CompanyBackup, LastBackup } from '../records/company-backup.ts';
import type { SystemInfo } from '../records/system-info.ts';
import type { UiState } from '../records/ui-state.ts';
import type { UpdateState } from '../records/update-state.ts';
import { attachmentsField, bodyField } from './line-fields.ts';
import type { Ok } from './method.ts';
import { reading, repeatable } from './method.ts';

const topics = is.anything<readonly string[]>().schema({ type: 'array' });

export interface RestoreStatus {
  staged?: { path: string; stagedAt: number; whole?: true };
  last?: {
    ok: boolean;
    at: number;
    from: string;
    backupAt?: unknown;
    missingFiles?: number;
    /** It counts as the latest on the other PCs, too. */
    whole?: true;
    error?: unknown;
  };
  /** What the newest restore replaced, which can be restored itself. */
  kept?: { path: string; at: number };
  /** What all restores replaced and is still there, the newest first. */
  replaced: { path: string; at: number; bytes: number }[];
  /** Those in the company's own folder for them, the newest first. */
  backups: CompanyBackup[];
  lastBackup?: LastBackup;
  canRestart: boolean;
  /** The PCs from which later changes return, and whether a restore may put the whole company back on them instead. */
  others?: { names: string[]; mayPutBack: boolean };
  /** Beside this PC, only colleagues' PCs have the company: they follow the restore. */
  colleaguesFollow?: true;
}

export const systemMethods = {
  /** A colleague gets the version and the start alone. */
  'system.info': reading<Partial<SystemInfo> & Pick<SystemInfo, 'version' | 'startedAt'>>().takes(
    'The version and place of this runtime.',
  ),
  'system.idMoves': reading<IdMove[]>().takes('How ids have changed, for clients that keep some while they are away.'),
  'system.resources': reading<object>().takes('Memory, processors and child processes in use.'),
  'system.root': reading<{ path: string; workspace: string; readme: string; notices: unknown[] }>().takes(
    'The data folder, its map and the workspace.',
    { device: is.id.maybe() },
  ),
  'system.restartReadiness': reading<{ ready: boolean; reasons: string[] }>().takes(
    'Whether a restart now would interrupt work.',
  ),
  'system.prepareRestart': repeatable().takes('The updater pauses all work before it stops the app.', {
    cancel: is.boolean.maybe(),
    to: is.text(64).bounded().maybe(),
    why: is.lines(undefined, { allowEmpty: true }).maybe(),
  }),
  'system.restoreStatus': reading<RestoreStatus>().takes('The restore that waits for a restart, and the last one.'),
  'system.restartRuntime': repeatable().takes('Restarts the runtime, which applies a staged restore.'),
  'system.install': repeatable<Ok & { from?: string; to?: string }>().takes('Installs a build like an update.', {
    installer: is.text(1024).bounded().unlisted(),
  }),
  'system.update': repeatable<UpdateState>().takes('Updates this PC or another of your own.', {
    device: is.id.orNull(),
  }),

  'events.subscribe': repeatable().takes('Starts the events of topics.', { topics }),
  'events.unsubscribe': repeatable().takes('Stops the events of topics.', { topics }),

  'todos.speechLanguage': repeatable<{ language: string | null }>().takes('The language tag for speech input.'),
  'theme.get': reading<{ css: string }>().takes("The company's own style sheet, theme.css."),

  'ui.state': reading<UiState>().takes('The drafts and the last chat.'),
  'ui.saveDraft': repeatable().takes("Keeps a chat's unsent line.", {
    conversationId: is.id.unlisted(),
    text: bodyField.unlisted(),
    attachments: attachmentsField,
    secrets: is.anything<readonly string[] | null>().schema({ type: ['array', 'null'] }),
    draftId: is.id.maybe(),
    /** The marks of what the caller takes for stored. With them, another device's draft is refused as a conflict. */
    before: is.texts(20, 40).maybe(),
  }),
};
