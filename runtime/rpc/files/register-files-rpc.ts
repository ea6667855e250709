import type { JsonObject } from '../../../common/json.ts';
import { fileMethods } from '../../../common/methods/files.ts';
import { switchPermission } from '../../security/agent-need.ts';
import { isKeyFile } from '../../security/secrets/masking/runtime-values.ts';
import { uploadExternalFile } from '../external/upload-external-file.ts';
import { registrar } from '../registrar.ts';
import { keepSmallCopy } from './keep-small-copy.ts';
import { openPath, openStoredFile, saveStoredFile } from './open-files.ts';
import { allowHost, listPath, readPath, uploadPath, writePath } from './paths.ts';
import { getFile, readFilePiece, readWholeFile } from './read-files.ts';
import { uploadColleagueMedia } from './upload-colleague-media.ts';
import { uploadChunk, uploadFile } from './upload-files.ts';

const readsPath = switchPermission('read');
const writesPath = switchPermission('write');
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
  'files.open': { agent: 'open', secure: true, run: openStoredFile },
  'files.save': { agent: 'person', secure: true, run: saveStoredFile },
  'files.openPath': { agent: readsPath, secure: true, run: openPath },
});
