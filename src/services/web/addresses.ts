import { networkInterfaces } from "node:os";

const everyInterface = ["0.0.0.0", "::", "[::]"];

/** The addresses under which browsers find a server that listens on this host and port, sorted as texts. */
export function listReachableUrls(host: string, port: number): string[] {
  if (!everyInterface.includes(host)) return [toUrl(host, port)];
  const external = Object.values(networkInterfaces()).flatMap((addresses = []) =>
    addresses.filter(({ family, internal }) => family === "IPv4" && !internal).map(({ address }) => address),
  );
  return [...new Set(["127.0.0.1", ...external])].map((address) => toUrl(address, port)).sort();
}

const toUrl = (host: string, port: number): string =>
  `http://${host.includes(":") && !host.startsWith("[") ? `[${host}]` : host}:${port}`;
