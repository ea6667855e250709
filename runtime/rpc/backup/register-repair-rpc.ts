import { repairMethods } from '../../../common/methods/repair.ts';
import { registrar } from '../registrar.ts';

export const registerRepairRpc = registrar(repairMethods, {});
