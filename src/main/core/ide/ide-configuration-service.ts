/*
 * Serves the ide_configurations table as calls of a service registry. Every editing call hands its
 * SQL to change, which runs it in a transaction, reads the list back, passes it to onUpdate and
 * returns it in the response. Create, update and delete end by choosing a default again if none is
 * marked, so the list lacks one after them only when no editor is active.
 */
import { create, type DescMessage } from '@bufbuild/protobuf'
import {
  CreateIdeConfigurationResponseSchema,
  DeleteIdeConfigurationResponseSchema,
  type IdeConfiguration,
  IdeConfigurationSchema,
  IdeConfigurationService,
  ListIdeConfigurationsResponseSchema,
  SetDefaultIdeConfigurationResponseSchema,
  UpdateIdeConfigurationResponseSchema,
} from '@shared/schema/havrindel/v1/ide_configuration_pb'
import { registerService, type ServiceRegistry } from '../calls/service-registry'
import { type DatabaseConnection, inTransaction } from '../database/connection'
import { uuidv7 } from '../uuid'

interface IdeConfigurationNeeds {
  connection: DatabaseConnection
  /** Called with the whole list after every change. */
  onUpdate(configurations: IdeConfiguration[]): void
}

/** The list of editors. Every method answers with the whole list. */
export function registerIdeConfigurationService(
  registry: ServiceRegistry,
  { connection, onUpdate }: IdeConfigurationNeeds,
): void {
  // The list is read after the write, so it holds the result, and onUpdate runs before the caller
  // gets its answer. It also runs when the id matched no row and nothing changed.
  function change<Response extends DescMessage>(response: Response, write: () => void) {
    inTransaction(connection, write)
    const configurations = listConfigurations(connection)
    onUpdate(configurations)
    return Object.assign(create(response), { configurations })
  }

  registerService(registry, IdeConfigurationService, {
    listIdeConfigurations: async () =>
      create(ListIdeConfigurationsResponseSchema, { configurations: listConfigurations(connection) }),

    createIdeConfiguration: async ({ name, command }) =>
      change(CreateIdeConfigurationResponseSchema, () => {
        // The aggregate yields one row even for an empty table, where max is null and coalesce
        // gives 0. With sort orders 0 and 4 the new editor gets 5, so it goes to the end and a gap
        // is not filled.
        connection.run(
          `INSERT INTO ide_configurations (id, name, command, is_default, is_active, sort_order)
          SELECT ?, ?, ?, 0, 1, coalesce(max(sort_order) + 1, 0) FROM ide_configurations`,
          uuidv7(),
          name,
          command,
        )
        ensureDefaultIdeConfiguration(connection)
      }),

    updateIdeConfiguration: async ({ id, name, command, isActive }) =>
      change(UpdateIdeConfigurationResponseSchema, () => {
        // A field left out is bound as null, and coalesce then keeps the stored value: { id,
        // isActive: false } binds null, null and 0, and changes is_active alone. An empty string
        // is not null and does overwrite.
        connection.run(
          `UPDATE ide_configurations
          SET name = coalesce(?, name), command = coalesce(?, command), is_active = coalesce(?, is_active)
          WHERE id = ?`,
          name ?? null,
          command ?? null,
          isActive === undefined ? null : Number(isActive),
          id,
        )
        // This has to come before the next step, which does nothing while any row, even an
        // inactive one, is marked as default.
        connection.run('UPDATE ide_configurations SET is_default = 0 WHERE is_active = 0')
        ensureDefaultIdeConfiguration(connection)
      }),

    deleteIdeConfiguration: async ({ id }) =>
      change(DeleteIdeConfigurationResponseSchema, () => {
        connection.run('DELETE FROM ide_configurations WHERE id = ?', id)
        // Takes effect only if the deleted editor was the default.
        ensureDefaultIdeConfiguration(connection)
      }),

    setDefaultIdeConfiguration: async ({ id }) =>
      change(SetDefaultIdeConfigurationResponseSchema, () => {
        connection.run('UPDATE ide_configurations SET is_default = 0')
        // The editor is activated too, because the next update of any editor takes the default
        // mark from inactive rows.
        connection.run('UPDATE ide_configurations SET is_default = 1, is_active = 1 WHERE id = ?', id)
      }),
  })
}

function listConfigurations(connection: DatabaseConnection): IdeConfiguration[] {
  return connection.queryAll('SELECT * FROM ide_configurations ORDER BY sort_order').map((row) =>
    create(IdeConfigurationSchema, {
      id: String(row.id),
      name: String(row.name),
      command: String(row.command),
      isDefault: row.is_default === 1,
      sortOrder: Number(row.sort_order),
      isActive: row.is_active === 1,
    }),
  )
}

/** Without a default, the first active editor becomes it. */
function ensureDefaultIdeConfiguration(connection: DatabaseConnection): void {
  // With no active editor the subquery gives null, the comparison matches no row and the list
  // stays without a default.
  connection.run(
    `UPDATE ide_configurations SET is_default = 1
    WHERE id = (SELECT id FROM ide_configurations WHERE is_active = 1 ORDER BY sort_order LIMIT 1)
      AND NOT EXISTS (SELECT 1 FROM ide_configurations WHERE is_default = 1)`,
  )
}
