import { fileMethods } from '../../../common/methods/files.ts';
import type { AgentNeed } from '../../security/agent-need.ts';
import { uploadExternalFile } from '../external/upload-external-file.ts';
import { registrar } from '../registrar.ts';
import { openPath, openStoredFile } from './open-files.ts';
import { getFile, readFilePiece, readWholeFile } from './read-files.ts';
import { uploadChunk, uploadFile, uploadPath } from './upload-files.ts';
import { uploadPersonMedia } from './upload-person-media.ts';

const readsPath: AgentNeed = ({ path }) => ({ capability: 'read', path: String(path) });

export const registerFilesRpc = registrar(fileMethods, {
  'files.upload': { agent: 'open', run: uploadFile, forPerson: uploadPersonMedia, forExternal: uploadExternalFile },
  'files.uploadChunk': { agent: 'open', person: 'member', run: uploadChunk },
  'files.uploadPath': { agent: readsPath, secure: true, run: uploadPath },
  'files.get': { agent: 'open', person: 'member', run: getFile },
  'files.read': { agent: 'open', person: 'member', run: readWholeFile },
  'files.piece': { agent: 'open', person: 'member', run: readFilePiece },
  'files.open': { agent: 'open', secure: true, run: openStoredFile },
  'files.openPath': { agent: readsPath, secure: true, run: openPath },
});
