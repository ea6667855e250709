import { signal } from '@preact/signals';
import { newId } from '../../../../common/ids.ts';
import { uploadLimits } from '../../../../common/methods/files.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { attachmentOf } from '../../../../common/records/message.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { cleanLine, firstChars } from '../../../../common/text/cut-text.ts';
import { overLinks } from '../../foundation/link/over-links.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { errorDetails } from '../../foundation/link/rpc-error.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { isPcWindow, limitedApp } from '../../foundation/platform.ts';
import { base64Of } from './base64.ts';

export const maxUploadBytes = 20 * mebibyte;
/** Small enough that other calls get their turn on a slow link. */
export const pieceBytes = mebibyte;
const maxResumed = 50;
const longestName = 200;

/** How many files are on their way. */
export const uploadsRunning = signal(0);

interface UploadOptions {
  /** A colleague's upload is filed under its chat. */
  conversationId?: string;
  /** From 0 to 1, after each piece. */
  onProgress?(share: number): void;
  /** Given one, the upload outlasts lost links, for as long as it takes, until it is aborted. */
  signal?: AbortSignal;
}

export async function uploadFile(blob: Blob, givenName?: string, options: UploadOptions = {}): Promise<StoredFile> {
  const ownName = cleanLine(givenName || (blob instanceof File ? blob.name : ''));
  if (blob.size > maxUploadBytes) throw new Error(`${ownName || 'File'} is larger than 20 MB.`);
  const name = ownName || 'file';
  const conversationId = filedUnder(options);
  if (conversationId || blob.size > pieceBytes) return uploadInPieces(blob, name, { ...options, conversationId });
  return uploadWhole(blob, name, options);
}

/** For what is only to be heard: a colleague's speech goes up in one piece, and is filed under no chat. */
export function uploadSpeech(recording: Blob, name: string): Promise<StoredFile> {
  return session.peek()?.kind === 'person' ? uploadWhole(recording, name) : uploadFile(recording, name);
}

async function uploadWhole(blob: Blob, name: string, { signal }: UploadOptions = {}): Promise<StoredFile> {
  refuseAudioOnIphone(blob, name);
  return counted(blob, async () => {
    const file = { name: shortName(name), mime: blob.type || undefined, dataBase64: await base64Of(blob) };
    const send = () => rpc.call('files.upload', file);
    return signal ? overLinks(send, signal) : send();
  });
}

/** The stored file in the form that drafts and lines carry. */
export async function uploadAttachment(blob: Blob, givenName?: string, options?: UploadOptions): Promise<Attachment> {
  return attachmentOf(await uploadFile(blob, givenName, options));
}

/** Audio and video may be far larger than other files. */
export async function uploadRecordingFile(blob: Blob, name: string, options?: UploadOptions): Promise<Attachment> {
  if (blob.size > uploadLimits.totalBytes) throw new Error(`${name} is larger than 300 MB.`);
  return attachmentOf(await uploadInPieces(blob, cleanLine(name), { ...options, conversationId: filedUnder(options) }));
}

function filedUnder(options?: UploadOptions): string | undefined {
  return session.peek()?.kind === 'person' ? options?.conversationId : undefined;
}

export async function uploadInPieces(blob: Blob, name: string, options?: UploadOptions): Promise<StoredFile> {
  refuseAudioOnIphone(blob, name);
  return counted(blob, () => sendPieces(blob, name, options));
}

async function counted(blob: Blob, upload: () => Promise<StoredFile>): Promise<StoredFile> {
  uploadsRunning.value++;
  try {
    const file = await upload();
    await addSmallCopy(blob, file.id);
    return file;
  } finally {
    uploadsRunning.value--;
  }
}

/** The runtime makes its own of a PNG, and the desktop app of any picture. */
async function addSmallCopy(blob: Blob, id: string): Promise<void> {
  if (isPcWindow || !/^image\/(?!png|svg)/.test(blob.type) || !canCall('files.smallCopy')) return;
  await import('./small-copy.ts').then(({ sendSmallCopy }) => sendSmallCopy(blob, id)).catch(() => {});
}

/** Only one piece is in memory at a time. A refused piece fails the upload; the runtime drops what it got. */
async function sendPieces(blob: Blob, name: string, options: UploadOptions = {}): Promise<StoredFile> {
  const { conversationId, onProgress, signal } = options;
  const upload = { uploadId: newId('up'), name: shortName(name), mime: blob.type || undefined, conversationId };
  const count = Math.max(1, Math.ceil(blob.size / pieceBytes));
  let resumed = 0;
  for (let index = 0; index < count; ) {
    const dataBase64 = await base64Of(blob.slice(index * pieceBytes, (index + 1) * pieceBytes));
    const piece = { ...upload, index, dataBase64, final: index === count - 1 };
    const send = () => rpc.call('files.uploadChunk', piece);
    try {
      const { file } = await (signal ? overLinks(send, signal) : send());
      if (file) return file;
      index++;
    } catch (error) {
      // A piece that was sent again may have arrived before, and a runtime that was started again has none of them.
      const { expected } = errorDetails(error);
      if (!signal || typeof expected !== 'number' || ++resumed > maxResumed) throw error;
      index = expected;
    }
    onProgress?.(index / count);
  }
  throw new Error('Upload did not finish.');
}

/** Its ending says what the file is. */
function shortName(name: string): string {
  const ending = /\.[^.]{1,20}$/.exec(name)?.[0] ?? '';
  return firstChars(name.slice(0, name.length - ending.length), longestName - ending.length) + ending;
}

function refuseAudioOnIphone({ type }: Blob, name: string): void {
  const isAudio = type.startsWith('audio/') || /\.(mp3|m4a|aac|wav|ogg|oga|opus|flac|aiff?|amr|caf)$/i.test(name);
  if (limitedApp && isAudio) throw new Error('Audio uploads are unavailable in this app.');
}
