// The machine of the product.
#include "host/esxi_host.hpp"

host::Host& host::machine() {
  static Host& host = *new EsxiHost;  // never destroyed: an abandoned thread may still wake up
  return host;
}
