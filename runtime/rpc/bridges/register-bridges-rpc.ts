import { bridgeMethods } from '../../../common/methods/bridges.ts';
import { registrar } from '../registrar.ts';

export const registerBridgesRpc = registrar(bridgeMethods, {});
