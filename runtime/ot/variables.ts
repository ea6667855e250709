/** What tells an `ot` which company it calls, and for which agent. */
export const otVariables = { data: 'TAMSEL_DATA', agent: 'TAMSEL_AGENT', proof: 'TAMSEL_AGENT_PROOF' } as const;
