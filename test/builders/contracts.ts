import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Ajv, type ValidateFunction } from 'ajv'
import AjvDraft04 from 'ajv-draft-04'

export type OpenApiName = 'github' | 'gitlab' | 'azure' | 'bitbucket' | 'jira' | 'agile'

/** A file of the services' published contracts, which are not part of this project; IVRA_CONTRACTS names their folder. */
export function readContract(file: string): string | undefined {
  const folder = process.env.IVRA_CONTRACTS
  return folder ? readFileSync(join(folder, file), 'utf8') : undefined
}

interface Operation {
  /** Lists the request's violations of the contract. `body` is its JSON, if it has any. */
  checkRequest(query: URLSearchParams, body: unknown): string[]
  /** The same for an answer. Required members may be left out, so that stand-ins stay small. */
  checkAnswer(status: number, body: unknown): string[]
}

type FindOperation = (method: string, path: string) => Operation | undefined

/** The members of an OpenAPI 2 or 3 object that are read here, whatever its kind. */
interface Definition {
  $ref?: string
  name?: string
  in?: string
  required?: boolean
  deprecated?: boolean
  enum?: unknown[]
  schema?: Definition
  content?: Record<string, Definition>
  parameters?: Definition[]
  requestBody?: Definition
  responses?: Record<string, Definition>
}

const loaded = new Map<OpenApiName, FindOperation | undefined>()

/** Undefined without IVRA_CONTRACTS. */
export function loadOpenApi(name: OpenApiName): FindOperation | undefined {
  if (!loaded.has(name)) {
    const text = readContract(`${name}.openapi.json`)
    loaded.set(name, text ? indexOperations(text) : undefined)
  }
  return loaded.get(name)
}

function indexOperations(text: string): FindOperation {
  const document = JSON.parse(text)
  const lenient = { strict: false, validateFormats: false, validateSchema: false, unicodeRegExp: false }
  const ajv = new Ajv({ ...lenient, allErrors: true, logger: false })
  ajv.addSchema({ components: document.components, definitions: document.definitions }, 'document')

  function resolve(definition?: Definition): Definition | undefined {
    const keys = definition?.$ref?.split('/').slice(1)
    return keys ? resolve(keys.reduce((parent, key) => parent[key], document)) : definition
  }

  const validators = new Map<Definition, ValidateFunction>()
  function validate(holder: Definition | undefined, value: unknown) {
    const schema = holder?.schema ?? holder?.content?.['application/json']?.schema
    if (!schema || value === undefined) return []
    const validator =
      validators.get(schema) ??
      ajv.compile(JSON.parse(JSON.stringify(schema).replaceAll('"$ref":"#', '"$ref":"document#')))
    validators.set(schema, validator)
    return validator(value) ? [] : (validator.errors ?? [])
  }

  function toOperation(operation: Definition, sharedParameters: Definition[] = []): Operation {
    const parameters = [...sharedParameters, ...(operation.parameters ?? [])].flatMap((entry) => resolve(entry) ?? [])
    const inQuery = parameters.filter((parameter) => parameter.in === 'query')
    return {
      checkRequest(query, body) {
        const faults = operation.deprecated ? ['deprecated'] : []
        for (const [name, value] of query) {
          const parameter = inQuery.find((candidate) => candidate.name === name)
          const allowed = parameter?.enum ?? resolve(parameter?.schema)?.enum
          if (!parameter) faults.push(`unknown query ${name}`)
          else if (allowed && !allowed.includes(value)) faults.push(`query ${name}=${value} is none of ${allowed}`)
        }
        for (const { name = '', required } of inQuery)
          if (required && !query.has(name)) faults.push(`missing query ${name}`)
        const holder = resolve(operation.requestBody) ?? parameters.find((parameter) => parameter.in === 'body')
        return [...faults, ...validate(holder, body).map((error) => `body${error.instancePath} ${error.message}`)]
      },
      checkAnswer(status, body) {
        const response = resolve(operation.responses?.[status])
        if (!response) return [`status ${status} is not listed`]
        return validate(response, body)
          .filter((error) => error.keyword !== 'required')
          .map((error) => `answer${error.instancePath} ${error.message}`)
      },
    }
  }

  const routes = Object.entries<Record<string, Definition> & Definition>(document.paths)
    // "/issues/comments/{id}" must win over "/issues/{number}/{kind}".
    .sort(([a], [b]) => a.split('{').length - b.split('{').length)
    .map(([template, item]) => {
      const source = template
        .replace(/[.*()?+]/g, '\\$&')
        .replace(/\{(ref|path)\}$/, '.+')
        .replace(/\{[^}]+\}/g, '[^/]+')
      return { item, pattern: new RegExp(`^${source}$`, 'i') }
    })
  return (method, path) => {
    for (const { item, pattern } of routes) {
      const operation = item[method.toLowerCase()]
      if (operation && pattern.test(path)) return toOperation(operation, item.parameters)
    }
  }
}

let validateAdf: ValidateFunction | undefined

/** Lists a rich-text document's violations of Atlassian's schema. Without IVRA_CONTRACTS nothing is checked. */
export function checkAdf(document: unknown): string[] {
  const schema = validateAdf ? undefined : readContract('adf-full.schema.json')
  if (schema) validateAdf = new AjvDraft04({ strict: false }).compile(JSON.parse(schema))
  if (!validateAdf || validateAdf(document)) return []
  return [`not a valid Atlassian document: ${JSON.stringify(document)}`]
}
