import { splitMethods } from '../../../common/methods/splits.ts';
import { registrar } from '../registrar.ts';

export const registerSplitsRpc = registrar(splitMethods, {});
