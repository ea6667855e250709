import { appMethods } from '../../../common/methods/apps.ts';
import { registrar } from '../registrar.ts';

export const registerAppsRpc = registrar(appMethods, {});
