import type { Handler } from '../registrar.ts';

export const getInputLog: Handler<'secrets.inputLog'> = ({ id }, { services }) => services.secrets.inputLog(id);

export const approveInput: Handler<'secrets.inputApprove'> = ({ id }, { services }) =>
  services.secrets.inputLog(id, true);
