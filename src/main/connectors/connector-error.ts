/** A failure whose sentence is safe to show: the registry hands it to the model as it is. */
export class ConnectorError extends Error {
  override name = 'ConnectorError'
  readonly code: string
  /** Whether a write that ends in this failure may have been carried out all the same. */
  readonly mayHaveTakenEffect: boolean

  constructor(code: string, message: string, { mayHaveTakenEffect = false } = {}) {
    super(message)
    this.code = code
    this.mayHaveTakenEffect = mayHaveTakenEffect
  }
}

export class ConnectorApprovalRequiredError extends ConnectorError {
  override name = 'ConnectorApprovalRequiredError'

  constructor(operation: string) {
    super('CONNECTOR_APPROVAL_REQUIRED', `Connector write "${operation}" requires explicit approval.`)
  }
}

export class ConnectorUnavailableError extends ConnectorError {
  override name = 'ConnectorUnavailableError'

  constructor(connectorId: string, reason: string) {
    super('CONNECTOR_UNAVAILABLE', `${connectorId} is unavailable: ${reason}`)
  }
}
