import { toolFlows } from '../engines/tool-flows.ts';
import { geminiPeer } from './gemini-peer.ts';

toolFlows(geminiPeer);
