import { OstrelError } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Handler } from '../registrar.ts';

const notFromHere =
  "companies.tool carries another company's tool calls on this PC over loopback; a phone or browser asks an agent instead.";
const employeeText =
  "The person works in this company as an employee of another firm, so its data is that firm's: calls from the person's other companies are not taken here.";

export const callTool: Handler<'companies.tool'> = async (params, { services, scope, signal }) => {
  if (scope.kind !== 'owner') throw new OstrelError('forbidden', notFromHere);
  const { name, args = {}, agentId, agentName, runId, callId, mode, from = '' } = params;
  if (services.pcs.hasEmployer()) throw new OstrelError('forbidden', employeeText);
  const label = firstChars(from.trim(), 80) || 'another company';
  const request = { name, args, agentId, agentName, runId, callId, mode };
  return { ...(await services.tools.callAsGuest(request, { kind: 'company', id: label, name: label }, signal)) };
};
