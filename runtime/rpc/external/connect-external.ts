import { connectExternalAgent } from '../../org/external/connect-external-agent.ts';
import type { Handler } from '../registrar.ts';

export const connectExternal: Handler<'chats.connectExternal'> = (params, { services }) =>
  connectExternalAgent(services, { ...params });
