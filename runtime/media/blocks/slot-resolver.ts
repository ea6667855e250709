import { isAbsolute } from 'node:path';
import { errorText } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { trimmed } from '../../../common/json.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { absolutePath } from '../../../machine/files/real-path.ts';
import type { Services } from '../../services.ts';
import { mediaKindOf } from '../facts/file-types.ts';
import { MediaRepo } from '../media-repo.ts';
import { blobIdOfPath, notForAll, pathInBlock, resolveWorkspacePath, shortened } from './deliverable-paths.ts';
import type { FileSlot } from './file-slots.ts';
import { storeHandedOver } from './store-handed-over.ts';

export type FileServices = Pick<Services, 'db' | 'files' | 'paths'>;

/** Points the slots of one agent's line at stored files, and keeps notes on those that cannot be. */
export class SlotResolver {
  readonly notes: string[] = [];
  /** By real path. */
  readonly stored = new Map<string, StoredFile>();

  constructor(
    private readonly services: FileServices,
    private readonly agentId: string,
    private readonly folder = services.paths.workspace,
    private readonly maySee: (file: string) => boolean = () => true,
  ) {}

  /** `block` counts from 0. */
  note(block: number, text: string, hint: string): undefined {
    this.notes.push(`[file-error block ${block + 1}: ${text}] ${hint}`);
  }

  async resolve(slot: FileSlot, block: number): Promise<void> {
    const { holder, key, idKey } = slot;
    if (idKey && holder[idKey] !== undefined) {
      if (this.#keepsId(holder, idKey, block)) return;
    } else if (!idKey && key && isFileId(idIn(holder[key]))) {
      this.#keepsId(holder, key, block);
      return;
    }
    const path = key && pathInBlock(holder[key]);
    if (!key || !path) return;
    const blobId = blobIdOfPath(this.services.paths, path);
    const file = blobId ? this.#visibleFile(blobId, block) : await this.#store(path, block);
    if (!file) return;

    holder[idKey ?? key] = file.id;
    const kind = mediaKindOf(file.mime);
    if (slot.kind && holder.kind === undefined && ['image', 'audio', 'video'].includes(kind)) holder.kind = kind;
    if (slot.absolute && !isAbsolute(path)) holder[key] = absolutePath(path, this.folder);
  }

  /** Takes out what is no id of a file that the agent may see. */
  #keepsId(holder: JsonObject, key: string, block: number): boolean {
    const id = idIn(holder[key]);
    const file = isFileId(id) ? this.#visibleFile(id, block) : undefined;
    if (file) holder[key] = id;
    else delete holder[key];
    return file !== undefined;
  }

  #visibleFile(id: string, block: number): StoredFile | undefined {
    const own = [...this.stored.values()].find((file) => file.id === id);
    const file = own ?? (this.maySee(id) ? fileSeenBy(this.services, this.agentId, id) : undefined);
    const hint = 'I use a file from this chat or a workspace path.';
    return file ?? this.note(block, `file ${id.slice(0, 12)}… is not available to me`, hint);
  }

  async #store(path: string, block: number): Promise<StoredFile | undefined> {
    const quoted = `"${shortened(path)}"`;
    const found = await resolveWorkspacePath(this.services.paths, path, this.folder);
    if ('refusal' in found) return this.note(block, `${quoted} ${found.refusal.text}`, found.refusal.hint);
    if (!this.maySee(found.real)) return this.note(block, `${quoted} ${notForAll.text}`, notForAll.hint);
    try {
      const file = this.stored.get(found.real) ?? (await storeHandedOver(this.services, found.real, this.maySee));
      this.stored.set(found.real, file);
      return file;
    } catch (error) {
      const text = `${quoted} could not be stored (${shortened(errorText(error))})`;
      return this.note(block, text, 'I check the file and send the block again.');
    }
  }
}

export function fileSeenBy({ db, files }: FileServices, agentId: string, id: string): StoredFile | undefined {
  return new MediaRepo(db).visibleTo(id, agentId) ? files.get(id) : undefined;
}

function idIn(value: unknown): string {
  return trimmed(value).toLowerCase();
}
