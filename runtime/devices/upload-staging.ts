import type { StoredFile } from '../../common/records/stored-file.ts';
import { refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';

export interface UploadChunk {
  uploadId: string;
  index: number;
  dataBase64: string;
  final: boolean;
  name: string;
  mime?: string;
  /** Whoever began an upload is the only one who may go on with it. */
  owner: string;
}

export interface ChunkReceipt {
  received: number;
  /** After the final chunk. */
  file?: StoredFile;
}

/** Collects the chunks of uploads and stores each finished file. */
export interface UploadStaging {
  chunk(chunk: UploadChunk): Promise<ChunkReceipt>;
}

/** The one staging of a temporary folder. */
export function uploadStagingAt(_s: Services, _temp: string): UploadStaging {
  return refuseNotBuilt('UploadStaging');
}
