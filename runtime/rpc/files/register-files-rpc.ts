import { fileMethods } from '../../../common/methods/files.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { uploadExternalFile } from '../external/upload-external-file.ts';
import { registrar } from '../registrar.ts';

const run = () => refuseNotBuilt('the file store');

export const registerFilesRpc = registrar(fileMethods, {
  'files.upload': { agent: 'open', run, forExternal: uploadExternalFile },
  'files.uploadChunk': { agent: 'open', person: 'member', run },
  'files.uploadPath': { agent: 'read', secure: true, run },
  'files.get': { agent: 'open', person: 'member', run },
  'files.read': { agent: 'open', person: 'member', run },
  'files.piece': { agent: 'open', person: 'member', run },
  'files.open': { agent: 'open', secure: true, run },
  'files.openPath': { agent: 'read', secure: true, run },
});
