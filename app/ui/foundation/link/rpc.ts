import { RpcClient } from './rpc-client.ts';

/** The page's one client. It opens nothing until the boot starts it. */
export const rpc = new RpcClient();
