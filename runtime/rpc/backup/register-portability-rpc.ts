import { portabilityMethods } from '../../../common/methods/portability.ts';
import { registrar } from '../registrar.ts';

export const registerPortabilityRpc = registrar(portabilityMethods, {});
