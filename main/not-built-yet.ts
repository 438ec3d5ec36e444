/**
 * Stands in the composition root for a service that does not exist yet: a value of the right type whose every call fails
 * with a clear sentence. When the service is built, its line there is replaced and nothing else changes.
 */
export function notBuiltYet<Service extends object>(service: string): Service {
  const fail = () => {
    throw new NotBuiltYetError(service)
  }
  return new Proxy(fail as unknown as Service, {
    get: (_target, member) => (member === 'then' ? undefined : fail),
    has: (_target, member) => member === MARK,
  })
}

export class NotBuiltYetError extends Error {
  constructor(service: string) {
    super(`${service} is not built yet`)
  }
}

/** For what runs again and again, and would only fail each time. */
export function isBuilt(service: object): boolean {
  return !(MARK in service)
}

const MARK = Symbol('not built yet')
