import { realpath, stat } from 'node:fs/promises';
import { OstrelError, throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import type { JsonObject } from '../../../common/json.ts';
import { base64Field, fileMethods, uploadLimits } from '../../../common/methods/files.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { callingAgentId, isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { imageSize } from '../../../machine/files/image-size.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import { safeFileName } from '../../../machine/files/safe-file-name.ts';
import { extensionOf, openNameOf, runnableExtension } from '../../media/opening/extensions.ts';
import { allowNetHost, checkNetHost } from '../../media/opening/net-hosts.ts';
import { saveCopy } from '../../media/opening/save-copy.ts';
import { pathHere } from '../../media/paths/path-here.ts';
import { maxUtteranceBytes, speechWindowMs } from '../../media/speech-limits.ts';
import { readChunk } from '../../media/store/file-pieces.ts';
import { storeUpload } from '../../media/store/store-upload.ts';
import { canPassImage } from '../../media/vision/image-info.ts';
import { ownOriginal } from '../../media/vision/photos-for-others.ts';
import { keepVisionCopy, visionCopyOf } from '../../media/vision/vision-cache.ts';
import { type AgentNeed, switchPermission } from '../../security/agent-need.ts';
import { isKeyFile } from '../../security/secrets/masking/runtime-values.ts';
import { allowWritten } from '../../security/writing-needs.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { accountsDirs, type DataPaths } from '../../storage/data-paths.ts';
import { agentsText } from '../../sync/far/paths/agents-text.ts';
import { pathHereOrThere } from '../../sync/far/paths/ask-pc.ts';
import { fetchUnknownFile } from '../../sync/fetch-stored-file.ts';
import { colleagueMaySeeFile, fileForColleague } from '../../visibility/colleague-files.ts';
import { colleagueUploaded, recordColleagueUpload } from '../../visibility/colleague-uploads.ts';
import { readBase64 } from '../base64.ts';
import { colleagueCallerOf, requireColleague } from '../callers/who-calls.ts';
import { colleagueUpload } from '../chats/colleagues/colleague-upload.ts';
import { uploadExternalFile } from '../external/upload-external-file.ts';
import { type Handler, registrar } from '../registrar.ts';

const defaultReadBytes = 5 * mebibyte;

const getFile: Handler<'files.get'> = ({ id, asked }, context) => fileForCaller(context, id, asked);

const readWholeFile: Handler<'files.read'> = async ({ id, maxBytes = defaultReadBytes }, context) => {
  const { size, mime } = await fileForCaller(context, id);
  if (size > maxBytes) throwBadRequest('This file is too large to send here.', { size, maxBytes });
  return { dataBase64: (await context.services.files.read(id)).toString('base64'), mime };
};

const readFilePiece: Handler<'files.piece'> = async ({ id, offset = 0 }, context) => {
  const { mime } = await fileForCaller(context, id);
  const piece = await readChunk(await context.services.files.local(id), offset);
  return { ...(piece ?? throwNotFound('File', { id })), mime };
};

const smallCopyMime = 'image/jpeg';

/** What agents see in the picture's place, so the first copy stays, and a colleague gives one of their own picture alone. */
const keepSmallCopy: Handler<'files.smallCopy'> = async ({ id, dataBase64 }, context) => {
  const { services } = context;
  const data = readBase64(dataBase64, 'dataBase64');
  const size = imageSize(data, smallCopyMime);
  if (!size || !canPassImage({ mime: smallCopyMime, bytes: data.length, animated: false, ...size }))
    rejectParam('dataBase64', 'a JPEG picture that models take');
  const colleague = colleagueCallerOf(context);
  const mayGive = !colleague || colleagueUploaded(services.db, colleague.id, id);
  const file = (mayGive && services.files.get(id)) || throwNotFound('File', { id });
  if (file.mime.startsWith('image/') && !visionCopyOf(services, file.id))
    await keepVisionCopy(services, file.id, { data, mime: smallCopyMime, ...size });
  return { ok: true };
};

const openStoredFile: Handler<'files.open'> = async ({ id, name, reveal }, context) => {
  const stored = await fileForCaller(context, id, true);
  const file = { ...stored, name: name ?? stored.name };
  const openName = openNameOf(file);
  const reveals = reveal === true || extensionOf(openName) === 'apk';
  if (!reveals) refuseRunnable(stored.name, file.name, openName);
  await context.services.host.openPath(await context.services.openCopies.of(file), reveals);
  return { ok: true };
};

const saveStoredFile: Handler<'files.save'> = async ({ id, name }, context) => {
  const file = await fileForCaller(context, ownOriginal(context.services, id), true);
  return { path: await saveCopy(context.services, { ...file, name: name ?? file.name }) };
};

const openPath: Handler<'files.openPath'> = async ({ reveal = false, path, anywhere }, { services }) => {
  const real = await realpath(pathHere(services, path)).catch(() => undefined);
  if (!real) throw new OstrelError('not_found', 'This file no longer exists.');
  if (!anywhere) requireOwnFolder(services.paths, real);
  checkNetHost(services.kv, real);
  if (!reveal) refuseRunnable(real);
  if (!reveal && (await isBareProgram(real))) forbid('This file can run as a program. Use "Show in folder" instead.');
  await services.host.openPath(real, reveal);
  return { ok: true };
};

const readPath: Handler<'files.readPath'> = (params, context) => pathHereOrThere('read', params, context);

const writePath: Handler<'files.writePath'> = (params, context) => {
  const { services, scope } = context;
  // An agent was asked for it before its call came here.
  if (isOwnWindowOrDevice(scope) && services.pcs.isThisPc(params.device))
    allowWritten(services, pathHere(services, params.path), params.text);
  const isHere = services.pcs.isThisPc(params.device);
  const isAgentsHere = callingAgentId(scope) && isHere;
  const text = isAgentsHere ? agentsText(services, pathHere(services, params.path), params.text) : params.text;
  const write = async () => pathHereOrThere('write', { ...params, text }, context);
  return isHere ? services.knowledge.whileWriting(params.path, write) : write();
};

const listPath: Handler<'files.listPath'> = (params, context) => pathHereOrThere('list', params, context);

const uploadPath: Handler<'files.uploadPath'> = (params, context) => pathHereOrThere('store', params, context);

const allowHost: Handler<'files.allowHost'> = ({ host }, { services: { kv, clock } }) => ({
  host: allowNetHost(kv, host, clock.now()),
});

const screenshotType = /^image\/(?:jpeg|png|webp)$/i;
const speechType = /^audio\/[a-z\d.+-]+(?:;.*)?$/i;
const speechName = /\.(?:webm|ogg|oga|opus|m4a|mp4|mp3|wav|aac|flac)$/i;

/** A colleague's `files.upload`: only what they said or a screenshot. Their attachments come in chunks. */
const uploadColleagueMedia: Handler<'files.upload'> = async (params, context) => {
  const { db, files, clock, speechLimits } = context.services;
  const colleague = requireColleague(context);
  const sent = sentOf(params);
  rejectUnknownParams(sent, ['name', 'mime', 'dataBase64']);
  const { name, mime } = params;
  const isScreenshot = screenshotType.test(mime ?? '');
  if (!isScreenshot && !(mime ? speechType.test(mime) : speechName.test(name))) {
    const details = { reason: 'utterance_only' };
    throw new OstrelError('forbidden', 'Only recorded speech and screenshots can be sent from here.', { details });
  }
  const bytes = readBase64(base64Field(maxUtteranceBytes).read(sent, 'dataBase64'), 'dataBase64');
  if (bytes.length === 0) rejectParam('dataBase64', 'recorded audio');
  if (bytes.length > maxUtteranceBytes) throwBadRequest('This recording is too long. Say it in shorter parts.');
  const before = clock.now();
  speechLimits.admit(colleague.id, bytes.length, before);

  const stored = await files.put(bytes, name, mime);
  // The stored time may be that of somebody else who sent the same bytes.
  const file = { ...stored, name: safeFileName(name), createdAt: clock.now() };
  if (isScreenshot) recordColleagueUpload(db, colleague.id, '', file);
  else {
    speechLimits.note(colleague.id, file.id, file.createdAt);
    if (stored.createdAt >= before) files.reclaim([file.id], file.createdAt + speechWindowMs);
  }
  return file;
};

const uploadFile: Handler<'files.upload'> = ({ name, mime, dataBase64 }, { services }) => {
  const bytes = readBase64(dataBase64, 'dataBase64');
  if (bytes.length > uploadLimits.singleBytes) {
    throwBadRequest('Files sent this way can be at most 25 MB. Use a chunked upload.');
  }
  return storeUpload(services, () => services.files.put(bytes, name, mime));
};

const uploadChunk: Handler<'files.uploadChunk'> = (params, context) => {
  const { services, scope } = context;
  const { uploadId, index, dataBase64, final = false, name } = params;
  const chunk = { uploadId, index, bytes: readBase64(dataBase64, 'dataBase64'), final, name };
  if (scope.kind === 'person') {
    const conversationId = params.conversationId ?? '';
    return colleagueUpload(services, requireColleague(context), scope.deviceId, { ...chunk, conversationId });
  }
  const owner = scope.kind === 'device' ? `device:${scope.deviceId}` : scope.kind;
  return services.uploads.own.chunk({ ...chunk, mime: params.mime, owner });
};

const readsPath = switchPermission('read');
const writesPath = switchPermission('write');
/** The person's own program does what the file says: a page's scripts run in their browser, and reach the web. */
const startsProgram: AgentNeed = ({ reveal }) =>
  reveal === true ? 'open' : { capability: 'computer', summary: 'Open a file in its program on this PC' };
/** With the key of the vault, all passwords can be read elsewhere. */
const givesKeys = ({ path }: JsonObject) => isKeyFile(String(path));

export const registerFilesRpc = registrar(fileMethods, {
  'files.upload': {
    agent: 'open',
    run: uploadFile,
    forColleague: uploadColleagueMedia,
    forExternal: uploadExternalFile,
  },
  'files.uploadChunk': { agent: 'open', colleague: 'member', run: uploadChunk },
  'files.smallCopy': { agent: 'person', lasts: false, colleague: 'member', run: keepSmallCopy },
  'files.uploadPath': { agent: readsPath, secure: true, lasts: givesKeys, run: uploadPath },
  'files.readPath': { agent: readsPath, secure: true, lasts: givesKeys, run: readPath },
  'files.writePath': { agent: writesPath, secure: true, run: writePath },
  'files.listPath': { agent: readsPath, secure: true, run: listPath },
  'files.allowHost': { agent: 'person', secure: true, run: allowHost },
  'files.get': { agent: 'open', colleague: 'member', run: getFile },
  'files.read': { agent: 'open', colleague: 'member', run: readWholeFile },
  'files.piece': { agent: 'open', colleague: 'member', run: readFilePiece },
  'files.open': { agent: startsProgram, secure: true, run: openStoredFile },
  'files.save': { agent: 'person', secure: true, run: saveStoredFile },
  'files.openPath': { agent: readsPath, secure: true, run: openPath },
});

function requireOwnFolder(paths: DataPaths, real: string): void {
  const liesIn = (folder: string) => pathWithin(folder, real);
  if (accountsDirs(paths).some(liesIn)) forbid('Account folders cannot be opened from here.');
  if (![paths.workspace, paths.data].some(liesIn)) {
    forbid('Only files in the workspace or the app data folder can be opened.');
  }
}

function refuseRunnable(...names: string[]): void {
  const extension = names.map((name) => runnableExtension(name)).find(Boolean);
  if (extension) forbid('This file type can run programs. Use "Show in folder" instead.', { extension });
}

async function isBareProgram(path: string): Promise<boolean> {
  if (process.platform === 'win32' || extensionOf(path)) return false;
  const stats = await stat(path);
  return stats.isFile() && (stats.mode & 0o111) !== 0;
}

function forbid(message: string, details?: JsonObject): never {
  throw new OstrelError('forbidden', message, { details });
}

/**
 * A file hidden from a colleague reads exactly like one that does not exist. `asked`: the person opens it, so it is fetched
 * from another PC however long it is.
 */
async function fileForCaller(context: RpcContext, id: string, asked = false): Promise<StoredFile> {
  const { db, files } = context.services;
  const colleague = colleagueCallerOf(context);
  const isOpened = asked && isOwnWindowOrDevice(context.scope);
  if (!colleague) await fetchUnknownFile(context.services, id, isOpened ? 'person' : undefined);
  const file = !colleague || colleagueMaySeeFile(db, colleague.id, id) ? files.get(id) : undefined;
  if (!file) throwNotFound('File', { id });
  return colleague ? fileForColleague(db, colleague.id, file) : file;
}
