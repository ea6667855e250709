import { handBackFile } from '../../org/chats/files/hand-back-file.ts';
import type { Handler } from '../registrar.ts';

export const handBackAppFile: Handler<'blocks.file'> = (params, { services }) => handBackFile(services, { ...params });
