import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Company } from '../../../common/records/company.ts';
import { listCompanies, noCompanyText } from '../../../machine/companies/companies.ts';
import { callCompany } from '../../net/outgoing/call-company.ts';
import { heldHere } from '../../security/gate/held-there.ts';
import type { Services } from '../../services.ts';
import { restThere } from '../list-part.ts';
import type { ToolContext } from '../tool-context.ts';
import { type ToolCallResult, toToolResult } from '../tool-result.ts';
import { forPeopleOf, remoteFailure } from './call-on-other-pc.ts';

/** This company's gate has let the call pass. The other one's decides too, and its person is asked there. */
export async function callInCompany(
  wanted: string,
  name: string,
  args: JsonObject,
  context: ToolContext,
): Promise<ToolCallResult> {
  const { services, agent, runId, callId, mode, signal } = context;
  const company = findCompany(services, wanted);
  const from = listCompanies(services.host.app).find(({ current }) => current)?.label;
  const caller = { agentId: agent.id, agentName: agent.name, runId, callId, mode, from };
  const request = { name, args, ...caller, held: heldHere(context), ...forPeopleOf(services, runId) };
  try {
    const result = toToolResult(await callCompany(company.folder, 'companies.tool', request, { signal }));
    return restThere(result, ({ tool, args }) => ({
      tool: 'tools.call',
      args: { name: tool, company: wanted, args },
    }));
  } catch (error) {
    return remoteFailure(error);
  }
}

/** Two companies may have one name, and a call must not land in the wrong one. */
export function findCompany({ host }: Pick<Services, 'host'>, wanted: string): Company {
  const companies = listCompanies(host.app);
  const exact = companies.find(({ id, folder }) => id === wanted || folder === wanted);
  const [named, another] = companies.filter(({ label }) => label === wanted);
  if (!exact && another) throwBadRequest(`Several companies are called ${wanted}: I name the folder instead.`);
  const company = exact ?? named ?? throwBadRequest(noCompanyText);
  if (company.current) throwBadRequest('That is the company I work in: I call the tool without company.');
  return company;
}
