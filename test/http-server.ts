import { createServer, type RequestListener, type Server } from 'node:http';

/**
 * A server that leaves it to its clients to close idle connections. Node's would after five seconds, and a client that
 * was held up for that long would send its next request into the closing one.
 */
export const httpServer = (listener: RequestListener): Server => createServer({ keepAliveTimeout: 0 }, listener);
